import { spawnSync } from "node:child_process";
import { existsSync, readFileSync, statSync } from "node:fs";
import { delimiter, join, resolve } from "node:path";
import { record } from "../record.ts";
import { openWindow } from "./window.ts";

/**
 * The command interpreter of Windows, as far as the planner's own command lines and scripts use it. What they
 * don't use ends with code 255: a text that slipped into a command shows in a test, and does nothing here.
 */

const REFUSED = 255;
const NOT_FOUND = 1;

/** Ends the running script, or all of them when a script was started without `call`. */
class Exit extends Error {
  code: number;
  constructor(code: number) {
    super();
    this.code = code;
  }
}

let folder = process.cwd();
let lastCode = 0;

function refuse(line: string): never {
  console.error(`cmd.exe: this isn't a command of the planner: ${line}`);
  process.exit(REFUSED);
}

/** The text with everything between quotes blanked, so that what is found in it is found outside of them. */
function outsideQuotes(text: string): string {
  return text.replace(/"[^"]*("|$)/g, (part) => "_".repeat(part.length));
}

/** The arguments as a Windows program gets them: `\"` is a quote in one. */
function splitArguments(text: string): string[] {
  const found = text.matchAll(/(?:[^\s"\\]|\\+"?|"(?:[^"\\]|\\+"?)*(?:"|$))+/g);
  return [...found].map(([word]) => {
    return word.replace(/(\\+)"|"/g, (_, slashes: string | undefined) => {
      if (!slashes) return "";
      return "\\".repeat(slashes.length / 2) + (slashes.length % 2 ? '"' : "");
    });
  });
}

const expanded = (text: string, args: string[]) =>
  text
    .replace(/%~?(\d)/g, (_, index) => args[index] ?? "")
    .replace(/%(\w+)%/g, (written, name) => process.env[name] ?? (args.length > 0 ? "" : written));

/** A program is looked for in the current folder first, unless that was switched off, then on the search path. */
function programFile(name: string): string | null {
  const here = process.env.NoDefaultCurrentDirectoryInExePath ? [] : ["."];
  const folders = /[\\/]/.test(name) ? [""] : [...here, ...(process.env.PATH ?? "").split(delimiter)];
  const endings = ["", ".exe", ".cmd"];
  const files = folders.flatMap((place) => endings.map((ending) => resolve(folder, place, name + ending)));
  return files.find((file) => existsSync(file) && statSync(file).isFile()) ?? null;
}

function runProgram(text: string, output: "inherit" | "ignore"): void {
  const [name = "", ...args] = splitArguments(text);
  const file = programFile(name);
  if (!file) {
    console.error(`'${name}' is not a command, program or script that can be found.`);
    lastCode = NOT_FOUND;
    return;
  }
  // The real one doesn't come back from a script either, unless it was called.
  if (file.endsWith(".cmd")) throw new Exit(runScript(file, args));
  const { status } = spawnSync(file, args, { cwd: folder, stdio: ["inherit", output, "inherit"] });
  lastCode = status ?? 1;
}

/** The commands of a script and of a line, by their first word; each gets the rest. */
const COMMANDS: Record<string, (rest: string) => void> = {
  "@echo": () => {},
  chcp: () => {},
  setlocal: () => {},
  title: (rest) => process.stdout.isTTY && process.stdout.write(`\x1b]2;${rest}\x07`),
  echo: (rest) => console.log(rest),
  cd: (rest) => {
    const wanted = /^\/d "(.+)"$/.exec(rest)?.[1] ?? refuse(`cd ${rest}`);
    lastCode = existsSync(wanted) ? 0 : 1;
    if (lastCode === 0) folder = wanted;
  },
  set: (rest) => {
    const [, name, value] = /^"?(\w+)=(.*?)"?$/.exec(rest) ?? refuse(`set ${rest}`);
    if (value) process.env[name!] = value;
    else delete process.env[name!];
  },
  call: (rest) => {
    try {
      runProgram(rest, "inherit");
    } catch (ended) {
      lastCode = codeOf(ended);
    }
  },
  exit: (rest) => {
    throw new Exit(Number(/^\/b (\d+)$/.exec(rest)?.[1] ?? refuse(`exit ${rest}`)));
  },
  if: (rest) => {
    const [, name, one, other, command] =
      /^(?:not defined (\w+)|"([^"]*)"=="([^"]*)") (.+)$/.exec(rest) ?? refuse(`if ${rest}`);
    if (name ? process.env[name] : one !== other) return;
    runBlock(command!);
  },
  start: (rest) => {
    const [, title, script] = /^"([^"]*)" cmd \/k "([^"]+)"$/.exec(rest) ?? refuse(`start ${rest}`);
    lastCode = openWindow(title!, folder, [join(import.meta.dirname, "cmd.exe"), "/k", script!]);
  },
};

/** Runs one command, or those between parentheses. */
function runBlock(command: string): void {
  const block = /^\((.+)\)$/.exec(command)?.[1];
  if (!block) {
    run(command);
    return;
  }
  // The first bracket outside of quotes would end it.
  if (outsideQuotes(block).includes(")")) refuse(command);
  const ends = [...outsideQuotes(block).matchAll(/&|$/g)].map(({ index }) => index);
  for (const [at, end] of ends.entries()) run(block.slice(at ? ends[at - 1]! + 1 : 0, end).trim());
}

/** Runs one command, with its variables and arguments put in. */
function run(line: string): void {
  const [, word = "", rest = ""] = /^(\S+)\s*(.*)$/.exec(line) ?? [];
  if (word === "rem") return;
  const otherwise = / \|\| (?=\(.+\)$)/.exec(line);
  if (otherwise) {
    run(line.slice(0, otherwise.index));
    if (lastCode !== 0) runBlock(line.slice(otherwise.index + otherwise[0].length));
    return;
  }
  if (word === "if") {
    COMMANDS.if!(rest);
    return;
  }
  const silent = / >nul$/.exec(outsideQuotes(line));
  const text = silent ? line.slice(0, silent.index) : line;
  if (/[&|<>^]/.test(outsideQuotes(text))) refuse(line);
  const command = Object.hasOwn(COMMANDS, word) ? COMMANDS[word] : null;
  if (command) command(text.slice(word.length).trim());
  else if (word) runProgram(text, silent ? "ignore" : "inherit");
}

function runScript(file: string, args: string[]): number {
  try {
    for (const line of readFileSync(file, "utf8").split(/\r?\n/)) run(expanded(line.trim(), [file, ...args]));
    return lastCode;
  } catch (ended) {
    return codeOf(ended);
  }
}

function codeOf(ended: unknown): number {
  if (ended instanceof Exit) return ended.code;
  throw ended;
}

function runLine(line: string): number {
  try {
    run(expanded(line, []));
    return lastCode;
  } catch (ended) {
    return codeOf(ended);
  }
}

/**
 * Where the window has a person before it, they go on in it with their own shell. It takes the place of this program,
 * which would hold its memory for as long as the window stays.
 */
function keepOpen(): void {
  if (!process.stdin.isTTY) return;
  process.chdir(folder);
  const shell = process.env.SHELL || "/bin/sh";
  process.execve!(shell, [shell], process.env);
}

record("cmd");
const given = process.argv.slice(2);
const options = given.findIndex((argument) => argument === "/c" || argument === "/k");
const [line = "", ...more] = given.slice(options + 1);
// What a person stops with Ctrl+C is the agent: the interpreter goes on after it.
process.on("SIGINT", () => {});
if (given[options] === "/k") {
  process.exitCode = runScript(line, more);
  keepOpen();
} else if (given.includes("/s")) {
  process.exitCode = runLine(/^"(.*)"$/s.exec(line)?.[1] ?? refuse(line));
} else {
  // Another program's shell has taken the quotes away.
  process.exitCode = runLine(more.length > 0 ? [`"${line}"`, ...more].join(" ") : line);
}
