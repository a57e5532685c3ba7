import { createHash } from "node:crypto";
import { cpSync, existsSync, globSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { basename, join, sep } from "node:path";
import { build, type InputOptions, type OutputOptions } from "rolldown";
import manifest from "../package.json" with { type: "json" };
import { buildWhenChanged, stamp as serverStamp } from "./build.ts";
import { runPackage } from "./packages.ts";

const root = join(import.meta.dirname, "..");
const stamp = join(root, "dist/app.sha256");

/** The desktop app as users get it, with the server it starts. */
export const APP = join(root, "dist/app");

/** `before` is waited for when the app that was built before is about to go. */
export async function buildAppWhenChanged(before?: () => Promise<void>): Promise<void> {
  await buildWhenChanged();
  const sources = sourcesDigest();
  if (readOr("", stamp) === sources) return;
  await before?.();
  await buildApp(sources);
}

/**
 * Asks the running app to quit, wherever it lies, and waits until it has. Without its files it would show nothing but
 * errors, and Windows deletes no program that runs.
 */
export async function quitApp(): Promise<void> {
  if (existsSync(APP)) await runPackage(["electron/cli.js", APP, "--quit"], { quiet: true });
}

async function buildApp(sources: string): Promise<void> {
  console.log("Building the desktop app.");
  rmSync(stamp, { force: true });
  rmSync(APP, { recursive: true, force: true, maxRetries: 10 });
  copyServer();
  for (const picture of globSync("*.{ico,png}", { cwd: join(root, "desktop") })) {
    cpSync(join(root, "desktop", picture), join(APP, picture));
  }
  const { name, version, description } = manifest;
  writeJson("package.json", { name, productName: "Tavrenly", version, description, main: "main.js" });
  writeJson("server/package.json", { name, version, private: true, type: "module" });
  await Promise.all([
    // A sandboxed page runs no other kind, and the shell's program starts this one sooner.
    bundle("desktop/main.ts", { file: "main.js", format: "cjs" }),
    bundle("desktop/bridge.ts", { file: "bridge.js", format: "cjs" }),
    bundle("server/main.ts", { file: "server/main.js", format: "esm", banner: frameworkConfig() }),
  ]);
  writeFileSync(stamp, sources);
}

async function bundle(entry: string, { file, ...output }: OutputOptions & { file: string }): Promise<void> {
  const input: InputOptions = {
    input: join(root, entry),
    platform: "node",
    external: ["electron", "next"],
    // Every page runs the bridge first, which uses one function of a module that knows the names of all months.
    treeshake: { moduleSideEffects: false },
  };
  await build({ ...input, output: { ...output, file: join(APP, file), codeSplitting: false } });
}

/** What the built pages need of the server's folder and its packages. */
function copyServer(): void {
  const built = join(root, "server/.next/standalone");
  const copy = (from: string, to: string, unwanted: string[] = []) =>
    cpSync(from, join(APP, "server", to), {
      recursive: true,
      // Windows can't follow the link to the database driver.
      dereference: true,
      filter: (path) => !unwanted.includes(basename(path)),
    });
  // Pictures are served as they are, and the pages bring their own copy of the database driver.
  copy(join(built, "node_modules"), "node_modules", ["sharp", "@img", "detect-libc", "better-sqlite3"]);
  copy(join(built, "server/.next"), ".next");
  copy(join(root, "server/.next/static"), ".next/static");
  copy(join(root, "server/public"), "public");
}

/** The framework would read its configuration from the sources, with packages that only a build needs. */
function frameworkConfig(): string {
  const files = join(root, "server/.next/required-server-files.json");
  const { config } = JSON.parse(readFileSync(files, "utf8"));
  return `process.env.__NEXT_PRIVATE_STANDALONE_CONFIG = ${JSON.stringify(JSON.stringify(config))};`;
}

function writeJson(file: string, value: object): void {
  mkdirSync(join(APP, file, ".."), { recursive: true });
  writeFileSync(join(APP, file), `${JSON.stringify(value, null, 2)}\n`);
}

function sourcesDigest(): string {
  const digest = createHash("sha256").update(readOr("", serverStamp));
  for (const path of globSync("desktop/{*,notes/*}", { cwd: root }).sort()) {
    if (path.includes(".test.") || !path.includes(".")) continue;
    digest.update(path.split(sep).join("/")).update(readFileSync(join(root, path)));
  }
  return digest.update(readFileSync(import.meta.filename)).digest("hex");
}

function readOr(otherwise: string, file: string): string {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return otherwise;
  }
}
