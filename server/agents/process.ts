import { type ChildProcess, type SpawnOptions, spawn } from "node:child_process";
import { once } from "node:events";
import { accessSync, constants, statSync } from "node:fs";
import { delimiter, isAbsolute, join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { setTimeout as pause } from "node:timers/promises";
import { holdsAny } from "../device/folders.ts";
import type { Agent } from "../domain/types.ts";
import { processWide } from "../process/process-wide.ts";
import { SESSION_VARS } from "./claude/session-vars.ts";

/** What an agent sets for the programs it starts: one that has these believes it runs inside that session. */
const HOST_SESSION: Record<Agent, readonly string[]> = { claude: SESSION_VARS, codex: [] };
export const HOST_SESSION_VARS = Object.values(HOST_SESSION).flat();

const SERVERS_OWN =
  /^(PORT|HOSTNAME|NODE_ENV|ELECTRON_RUN_AS_NODE|(OMBRISK|SUPABASE|NEXT|__NEXT)_.*|TURBOPACK.*)$/i;
/** In the case npm writes them: NPM_TOKEN is the user's, as is a registry or a proxy among npm's settings. */
const NPMS_OWN =
  /^(npm_(?!config_).*|npm_config_(cache|global_prefix|globalconfig|init_module|local_prefix|node_gyp|npm_version|prefix|user_agent|userconfig)|NODE|INIT_CWD)$/;
const NPMS_FOLDER = /[\\/](node_modules[\\/]\.bin|node-gyp-bin)[\\/]?$/;

/** The user's environment for other programs, without what this server and `npm start` put into it. */
export function agentEnv(): NodeJS.ProcessEnv {
  const users = Object.entries(process.env).filter(
    ([name]) => !SERVERS_OWN.test(name) && !NPMS_OWN.test(name) && !HOST_SESSION_VARS.includes(name),
  );
  const env = users.map(([name, value]) => {
    // A copied environment has the search path under the name it was written with: Windows calls it "Path".
    return [name, name.toUpperCase() === "PATH" ? usersPath().join(delimiter) : value];
  });
  return Object.fromEntries(env) as NodeJS.ProcessEnv;
}

/** Where the user's programs lie. npm puts its own folders before them, the last of which is node-gyp's. */
function usersPath(): string[] {
  const folders = (process.env.PATH ?? "").split(delimiter);
  const last = folders.findLastIndex((folder) => /[\\/]node-gyp-bin[\\/]?$/.test(folder));
  return folders.filter((folder, index) => index > last || !NPMS_FOLDER.test(folder));
}

/** Told apart by its name: the framework loads this module more than once. */
class ProgramMissing extends Error {
  override name = "ProgramMissing";
}

export const isProgramMissing = (failure: unknown) =>
  failure instanceof Error && failure.name === "ProgramMissing";

/**
 * The program's full path by the user's search path alone. Windows would look in the current folder first, which
 * may be a repository of somebody else's that holds a `git.exe`.
 */
function found(program: string): string {
  if (/[\\/:]/.test(program)) return program;
  // Where programs are known by their ending, a file without one, such as npm's script for other shells, is none.
  const endings = (process.env.PATHEXT ?? "").split(";");
  const named = endings.some((ending) => ending && program.toLowerCase().endsWith(ending.toLowerCase()));
  for (const folder of usersPath().filter(isAbsolute)) {
    for (const ending of named ? [""] : endings) {
      const path = join(folder, program + ending);
      if (isProgram(path)) return path;
    }
  }
  throw new ProgramMissing(`${program} wasn't found on this computer.`);
}

export function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
  } catch {
    return false;
  }
  try {
    return !statSync(path).isDirectory();
  } catch {
    // Windows lets nobody examine the aliases of apps from its store, `wt.exe` among them.
    return true;
  }
}

const UNSAFE_IN_QUOTES = ['"', "%", "^", "&", "|", "<", ">", "!", "`", "$"];

/** The path as a part of a command line. Null when the command interpreter could read it as something else. */
export function quoted(path: string): string | null {
  return holdsAny(path, UNSAFE_IN_QUOTES) ? null : `"${path}"`;
}

/** The command line with the full path of its program. */
export function withFullPath(line: string): string {
  const [start, inQuotes, bare] = /^\s*(?:"([^"\\/:]+)"|([^\s"\\/:]+))(?=\s|$)/.exec(line) ?? [];
  const program = inQuotes ?? bare;
  if (!start || !program) return line;
  const path = quoted(found(program));
  // From a folder with such a name only the interpreter itself can start it.
  return path ? path + line.slice(start.length) : line;
}

type Command = { program: string; args: readonly string[]; verbatim?: boolean };

/** A command line for the command interpreter, which strips the outer quotes and runs what is between them. */
export function shellFor(line: string): Command {
  return { program: "cmd.exe", args: ["/d", "/s", "/c", `"${withFullPath(line)}"`], verbatim: true };
}

/** Only there can a signal end a program with all that it started; Windows has a program for that. */
const HAS_GROUPS = process.platform !== "win32";

async function spawned({ program, args, verbatim }: Command, options: SpawnOptions): Promise<ChildProcess> {
  const child = spawn(found(program), args, {
    env: agentEnv(),
    windowsVerbatimArguments: verbatim,
    ...options,
  });
  child.on("error", () => {});
  await once(child, "spawn");
  return child;
}

type Running = ChildProcess & { stdin: Writable; stdout: Readable; stderr: Readable };

/** Whoever hangs when this server ends would stay for good. */
const running = processWide("running-programs", () => {
  const programs = new Set<Running>();
  process.on("exit", () => programs.forEach(endTree));
  return programs;
});

/** Starts a program without a window to talk with; `endTree` ends it. */
export async function start(command: Command, options: SpawnOptions = {}): Promise<Running> {
  const child = (await spawned(command, {
    windowsHide: true,
    detached: HAS_GROUPS,
    stdio: "pipe",
    ...options,
  })) as Running;
  running.add(child);
  child.once("close", () => running.delete(child));
  child.stdin.on("error", () => {});
  child.stdout.setEncoding("utf8");
  child.stderr.setEncoding("utf8");
  return child;
}

/** Ends a program and everything it has started. */
export function endTree(child: Running): void {
  // Whoever waits for the end of its output must not wait for a program that got away.
  for (const stream of [child.stdin, child.stdout, child.stderr]) stream.destroy();
  if (!HAS_GROUPS) {
    const taskkill = { program: "taskkill", args: ["/pid", String(child.pid), "/t", "/f"] };
    spawned(taskkill, { windowsHide: true, stdio: "ignore" }).catch(() => child.kill());
    return;
  }
  try {
    process.kill(-child.pid!, "SIGKILL");
  } catch {
    child.kill("SIGKILL");
  }
}

/** The program's exit code; -1 when it was ended, after `timeout` or before. */
function exitCode(child: Running, timeout: number): Promise<number> {
  const { promise, resolve } = Promise.withResolvers<number>();
  const timer = setTimeout(() => {
    endTree(child);
    // The system may refuse to end it: nobody waits for that.
    resolve(-1);
  }, timeout);
  child.once("close", (code) => {
    clearTimeout(timer);
    resolve(code ?? -1);
  });
  return promise;
}

const TIMEOUT = 10_000;
const MOST_OUTPUT = 1_048_576;
const MOST_ERRORS = 65_536;

type LineOptions = { cwd?: string; timeout?: number; input?: string };
type LineResult = { code: number; stdout: string; stderr: string };

/** Runs a command line. It never fails: the code of one that didn't start or end by itself is -1. */
export async function execLine(
  line: string,
  { cwd, timeout = TIMEOUT, input = "" }: LineOptions = {},
): Promise<LineResult> {
  const result: LineResult = { code: -1, stdout: "", stderr: "" };
  try {
    const child = await start(shellFor(line), { cwd });
    child.stdout.on("data", (text: string) => {
      if (result.stdout.length < MOST_OUTPUT) result.stdout += text;
    });
    child.stderr.on("data", (text: string) => {
      if (result.stderr.length < MOST_ERRORS) result.stderr += text;
    });
    child.stdin.end(input);
    result.code = await exitCode(child, timeout);
  } catch (failure) {
    result.stderr ||= String((failure as Error).message);
  }
  return result;
}

/** What the command line printed, or null when it failed. */
export async function runCommand(line: string, timeout?: number): Promise<string | null> {
  const { code, stdout } = await execLine(line, { timeout });
  return code === 0 ? stdout : null;
}

export type Output = { output: string; cut: boolean };

/** What a program prints, ended as soon as that is more than `most` bytes. */
export async function outputOf(
  command: Command,
  { timeout, most, ...options }: SpawnOptions & { timeout: number; most: number },
): Promise<Output> {
  const child = await start(command, options);
  let output = "";
  let bytes = 0;
  let problem = "";
  child.stdout.on("data", (text: string) => {
    output += text;
    bytes += Buffer.byteLength(text);
    if (bytes > most) endTree(child);
  });
  child.stderr.on("data", (text: string) => {
    if (problem.length < MOST_ERRORS) problem += text;
  });
  child.stdin.end();
  const code = await exitCode(child, timeout);
  if (bytes > most) return { output, cut: true };
  if (code !== 0)
    throw new Error(`${command.program} ended with ${code}. ${problem}`.trim(), { cause: code });
  return { output, cut: false };
}

/** What a program prints when started directly, or null when anything goes wrong. */
export async function runFile(
  program: string,
  args: readonly string[],
  timeout = TIMEOUT,
): Promise<string | null> {
  try {
    const { output, cut } = await outputOf({ program, args }, { timeout, most: MOST_OUTPUT });
    return cut ? null : output;
  } catch {
    return null;
  }
}

/** Starts a program that goes on by itself. Answers why it didn't start, or what `check` finds wrong, or null. */
async function launch(
  command: Command,
  check: (child: ChildProcess) => Promise<string | null> = async () => null,
): Promise<string | null> {
  try {
    const child = await spawned(command, { detached: true, stdio: "ignore" });
    child.unref();
    return await check(child);
  } catch (failure) {
    return (failure as Error).message;
  }
}

/** A program that opens a window hands it over and ends. The first window of its kind may keep it running. */
const WINDOW_TIME = 3_000;

/** Has a program open a terminal. Answers why there is none, or null. */
export function openWindow(command: Command): Promise<string | null> {
  return launch(command, async (child) => {
    const [code] = await Promise.race([once(child, "exit"), pause(WINDOW_TIME, [0], { ref: false })]);
    return code === 0 ? null : `No terminal opened: ${command.program} ended with code ${code}.`;
  });
}

/** Opens a web address or an agent's app link with what the system has for it. Answers why not, or null. */
export function openUrl(url: string): Promise<string | null> {
  return launch({ program: "rundll32.exe", args: ["url.dll,FileProtocolHandler", url] });
}
