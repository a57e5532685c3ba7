// Every npm script comes in here. It may run on any Node from 20 with nothing installed, so it is plain
// JavaScript without packages: it installs what is missing and goes on with the Node the project brings.
import { spawn, spawnSync } from "node:child_process";
import { existsSync, linkSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync } from "node:fs";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";
import { Worker } from "node:worker_threads";

const root = fileURLToPath(new URL("..", import.meta.url));
const windows = process.platform === "win32";
const packages = join(root, "node_modules");
const ownNode = join(packages, "node/bin", windows ? "node.exe" : "node");
const inUse = join(root, ".in-use");
const [command, ...args] = process.argv.slice(2);

// npm's shell ends without handing a stop signal on, and then nobody is left who could stop this program.
if (process.env.npm_lifecycle_event) {
  const shell = process.ppid;
  // On Windows a signal would end it at once, with no time to end what it has started.
  setInterval(() => isParent(shell) || process.emit("SIGTERM") || process.exit(), 500).unref();
}

const agentsWait = command === "start" && new Worker(new URL("agents-wait.mjs", import.meta.url));
if (!installed()) install();
else if (existsSync(inUse)) removeOldPrograms();
if (process.versions.node === projectNodeVersion()) {
  const tool = await import(`./${command}.ts`);
  await tool.default(args, agentsWait);
} else {
  if (agentsWait) await agentsWait.terminate();
  const child = spawn(ownNode, process.argv.slice(1), { stdio: "inherit" });
  // The terminal tells both of its Ctrl+C and of its own end; the child decides when to stop.
  for (const signal of ["SIGINT", "SIGHUP"]) process.on(signal, () => {});
  process.on("SIGTERM", () => child.kill());
  child.on("exit", (code) => process.exit(code ?? 1));
}

/** A process that lost its parent gets another one; on Windows it keeps the number of the one that is gone. */
function isParent(pid) {
  if (process.ppid !== pid) return false;
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return error.code !== "ESRCH";
  }
}

function projectNodeVersion() {
  return versionIn("node_modules/node");
}

/** npm writes its record when all is there, but also when it has changed nothing but the lock file. */
function installed() {
  if (!existsSync(join(packages, ".package-lock.json")) || !existsSync(ownNode)) return false;
  const wanted = JSON.parse(readFileSync(join(root, "package-lock.json"), "utf8")).packages;
  return Object.entries(wanted).every(
    ([path, entry]) => path === "" || entry.optional || versionIn(path) === entry.version,
  );
}

function versionIn(path) {
  try {
    return JSON.parse(readFileSync(join(root, path, "package.json"), "utf8")).version;
  } catch {
    return null;
  }
}

function install() {
  console.log("Installing packages. This takes a minute the first time.");
  const node = lastingNode();
  setProgramsAside();
  // Older versions of npm would compile the database driver, which ships its binaries: only the package
  // that brings Node runs its install script.
  npm(node, "ci", "--ignore-scripts", "--no-audit", "--no-fund", "--loglevel=error");
  npm(node, "rebuild", "node", "--loglevel=error");
  removeOldPrograms();
}

/**
 * npm first deletes what was installed, but Windows deletes no program that is in use: a planner that is still open
 * runs on this Node, and mostly this process does too. It does let them be moved.
 */
function setProgramsAside() {
  if (!existsSync(packages)) return;
  mkdirSync(inUse, { recursive: true });
  const programs = readdirSync(packages, { recursive: true }).filter((path) =>
    /\.(exe|dll|node)$/.test(path),
  );
  for (const [at, path] of programs.entries()) {
    renameSync(join(packages, path), join(inUse, `${Date.now()}-${at}`));
  }
}

function removeOldPrograms() {
  try {
    rmSync(inUse, { recursive: true, force: true });
  } catch {
    // Some still run. A later start removes them.
  }
}

/** The Node that npm was started with. Where that is the project's own, npm is about to delete it. */
function lastingNode() {
  const { npm_node_execpath: node = process.execPath } = process.env;
  if (!node.startsWith(packages)) return node;
  mkdirSync(inUse, { recursive: true });
  const kept = join(inUse, `${Date.now()}-${basename(node)}`);
  linkSync(node, kept);
  return kept;
}

function npm(node, ...args) {
  const { npm_execpath: program } = process.env;
  const { status, error } = program
    ? spawnSync(node, [program, ...args], { cwd: root, stdio: "inherit" })
    : spawnSync("npm", args, { cwd: root, stdio: "inherit", shell: windows });
  if (error) throw error;
  if (status !== 0) process.exit(status ?? 1);
}
