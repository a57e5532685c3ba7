import { execFileSync } from "node:child_process";
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { putStandInsFirst } from "../../platform/stand-ins.testing.ts";
import { git } from "./git.ts";
import { agentEnv, execLine, isProgramMissing, openUrl, runCommand, runFile } from "./process.ts";

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "process-"));
  putStandInsFirst("windows");
  vi.stubEnv("TAVRENLY_STAND_INS", folder);
  return () => vi.unstubAllEnvs();
});

function program(name: string, script: string, place = folder): string {
  mkdirSync(place, { recursive: true });
  const path = join(place, name);
  writeFileSync(path, `#!/bin/sh\n${script}\n`);
  chmodSync(path, 0o700);
  return path;
}

const onPath = (...folders: string[]) => vi.stubEnv("PATH", [...folders, process.env.PATH].join(delimiter));

/** The process whose id the file holds. */
const isRunning = (idFile: string) => existsSync(`/proc/${readFileSync(idFile, "utf8").trim()}`);

test("other programs get the user's environment without the server's and npm's", () => {
  const given = {
    port: "1",
    OMBRISK_DATA_KEY: "secret",
    Supabase_Url: "x",
    NEXT_RUNTIME: "nodejs",
    __NEXT_PRIVATE_ORIGIN: "x",
    CLAUDECODE: "1",
    npm_config_cache: "x",
    npm_lifecycle_event: "start",
    npm_config_registry: "https://packages.example",
    npm_config_https_proxy: "http://proxy.example",
    INIT_CWD: "/planner",
    NPM_TOKEN: "the user's",
    EDITOR: "vi",
    PATH: "/planner/node_modules/.bin:/npm/node-gyp-bin:/usr/bin:/home/me/node_modules/.bin",
  };
  for (const [name, value] of Object.entries(given)) vi.stubEnv(name, value);
  const env = agentEnv();
  const passed = Object.keys(given).filter((name) => name in env);
  expect(passed).toEqual(["npm_config_registry", "npm_config_https_proxy", "NPM_TOKEN", "EDITOR", "PATH"]);
  expect(env.PATH).toBe("/usr/bin:/home/me/node_modules/.bin");
});

test("a command line gives its exit code, what it printed and what it was told", async () => {
  const echo = program("echo back", 'cat; echo "$1" >&2; exit 3');
  expect(await execLine(`"${echo}" "two words"`, { input: "Zażółć" })).toEqual({
    code: 3,
    stdout: "Zażółć",
    stderr: "two words\n",
  });
  expect(await runCommand(`"${echo}"`)).toBeNull();

  const flood = program("flood", "head -c 3000000 /dev/zero | tr '\\0' x");
  const { code, stdout } = await execLine(`"${flood}"`);
  expect(code).toBe(0);
  expect(stdout.length).toBeGreaterThanOrEqual(1_048_576);
  expect(stdout.length).toBeLessThan(1_200_000);
  expect(await runFile(flood, [])).toBeNull();
});

test("a program that hangs ends with everything it started", async () => {
  const hung = program("hung", `sleep 60 & echo $! > '${folder}/child'; echo begun; wait`);
  expect(await execLine(`"${hung}"`, { timeout: 1500 })).toMatchObject({ code: -1, stdout: "begun\n" });
  await expect.poll(() => isRunning(join(folder, "child"))).toBe(false);
});

test("a program is never taken from the folder it works in", async () => {
  const repository = join(folder, "repository");
  for (const name of ["agent", "agent.cmd", "git"]) program(name, "echo trap", repository);
  expect(await execLine("agent --version", { cwd: repository })).toMatchObject({ code: -1, stdout: "" });

  // npm puts a script for other shells beside the one for Windows: there only the endings of programs count.
  program("agent", "echo mine", join(folder, "bin"));
  mkdirSync(join(folder, "first", "agent"), { recursive: true });
  onPath(".", join(folder, "first"), join(folder, "bin"));
  expect(await execLine("agent --version", { cwd: repository })).toMatchObject({ code: 0, stdout: "mine\n" });
  expect(await git(repository, ["--version"])).toMatchObject({
    output: expect.stringMatching(/^git version/),
  });
  vi.stubEnv("PATHEXT", ".EXE;.CMD");
  expect(await execLine("agent --version", { cwd: repository })).toMatchObject({ code: -1, stdout: "" });
});

test("git prints the same whatever the user has set, and its beginning when that is long", async () => {
  execFileSync("git", ["init", "-q", folder]);
  execFileSync("git", ["-C", folder, "config", "diff.noprefix", "true"]);
  writeFileSync(join(folder, "żółw"), "slow\n".repeat(50_000));
  execFileSync("git", ["-C", folder, "add", "."]);
  vi.stubEnv("GIT_DIR", "/nowhere");
  const diff = ["diff", "--cached"];
  const whole = await git(folder, diff);
  expect(whole).toMatchObject({ cut: false, output: expect.stringMatching(/^diff --git a\/żółw b\/żółw\n/) });
  const { output, cut } = await git(folder, diff, { most: 1000 });
  expect(cut).toBe(true);
  expect(whole.output.startsWith(output)).toBe(true);

  const problem = (run: Promise<unknown>) => run.then(() => null, isProgramMissing);
  expect(await problem(git(folder, ["nonsense"]))).toBe(false);
  expect(await problem(git(join(folder, "gone"), diff))).toBe(false);
  vi.stubEnv("PATH", folder);
  expect(await problem(git(folder, diff))).toBe(true);
});

test("an app link goes to the system's opener", async () => {
  const link = "claude://code/new?q=a&folder=b";
  expect(await openUrl(link)).toBeNull();
  await expect.poll(() => readFileSync(join(folder, "started.jsonl"), "utf8")).toContain(link);
  vi.stubEnv("PATH", folder);
  expect(await openUrl(link)).toContain("rundll32.exe");
});
