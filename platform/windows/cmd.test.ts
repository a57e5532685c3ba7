import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { putStandInsFirst } from "../stand-ins.testing.ts";

let folder: string;
beforeEach(() => {
  putStandInsFirst("windows");
  folder = mkdtempSync(join(tmpdir(), "cmd-"));
});

const write = (name: string, ...lines: string[]) => {
  const path = join(folder, name);
  writeFileSync(path, `${lines.join("\r\n")}\r\n`, { mode: 0o700 });
  return path;
};

function cmd(args: string[], env: Record<string, string> = {}) {
  const { status, stdout, stderr } = spawnSync(join(import.meta.dirname, "cmd.exe"), args, {
    cwd: folder,
    encoding: "utf8",
    env: { ...process.env, TAVRENLY_STAND_INS: folder, ...env },
  });
  return { status, stdout, stderr };
}

/** Prints its arguments as a list. */
const show = () => {
  writeFileSync(
    join(folder, "show"),
    `#!${process.execPath}\nconsole.log(JSON.stringify(process.argv.slice(2)));`,
    {
      mode: 0o700,
    },
  );
  return join(folder, "show");
};

test("a line's arguments arrive as Windows programs get them, and a sign outside of quotes ends it", () => {
  const line = (text: string) => cmd(["/d", "/s", "/c", `"${text}"`]);
  expect(JSON.parse(line(`"${show()}" -c "a=\\"b c\\"" "100% & more" C:\\x`).stdout)).toEqual([
    "-c",
    'a="b c"',
    "100% & more",
    "C:\\x",
  ]);
  for (const injected of ["show a & show b", "show a > file", 'show "a" | show', "show a^b"]) {
    expect(line(injected)).toMatchObject({
      status: 255,
      stdout: "",
      stderr: expect.stringContaining("show"),
    });
  }
  expect(line("nothing --version")).toMatchObject({ status: 1, stdout: "" });
});

test("a script sets up its window and starts an agent, without whom it doesn't go on", () => {
  const script = (agent: string, title = "INB-1 Tidy up") =>
    write(
      "start.cmd",
      "@echo off",
      "chcp 65001 >nul",
      `title ${title}`,
      `cd /d "${tmpdir()}"`,
      "set CLAUDECODE=",
      "set OMBRISK_TOKEN=secret",
      'set "OTEL=a b"',
      agent,
      `call "${write("after.cmd", "@echo off", `"${show()}" after %~1 %OTEL%`)}" ended`,
    );
  const started = cmd(["/k", script(`"${show()}" "%OMBRISK_TOKEN%" %CLAUDECODE%`)], { CLAUDECODE: "1" });
  expect(started.stdout).toBe('["secret"]\n["after","ended","a","b"]\n');
  // npm's programs are scripts themselves, and nobody comes back from one that wasn't called.
  const agent = write("agent.cmd", "@echo off", `"${show()}" agent`);
  expect(cmd(["/k", script(`"${agent}"`)]).stdout).toBe('["agent"]\n');
  expect(cmd(["/k", script("show", "Tidy & calc")]).status).toBe(255);
});

test("an agent's hook script sends what it is for and leaves the rest", () => {
  const hook = write(
    "hook.cmd",
    "@echo off",
    "rem for hooks",
    "if not defined TAVRENLY_HOOK_URL exit /b 0",
    `if "%~1"=="permission" ("${show()}" -H "@%TAVRENLY_HOOK_URL%" a & exit /b 0)`,
    `if "%~1"=="ended" ("${show()}" ended & exit /b 0)`,
    `"${show()}" %~1`,
    "exit /b 3",
  );
  const run = (kind: string, env?: Record<string, string>) => {
    const { status, stdout } = cmd(["/d", "/c", hook, kind], env);
    return [status, stdout.trim()];
  };
  const env = { TAVRENLY_HOOK_URL: "http://127.0.0.1" };
  expect(run("stop")).toEqual([0, ""]);
  expect(run("permission", env)).toEqual([0, '["-H","@http://127.0.0.1","a"]']);
  expect(run("stop", env)).toEqual([3, '["stop"]']);
});

test("a new window runs its script by itself", async () => {
  const script = write("start.cmd", `"${show()}" begun`);
  const log = () => readFileSync(join(folder, "windows.log"), "utf8");
  expect(cmd(["/c", `start "INB-1" cmd /k "${script}"`]).status).toBe(0);
  await expect.poll(log).toBe('["begun"]\n');
  const tab = ["-w", "ombrisk", "new-tab", "--title", "INB-1", "-d", folder, "cmd", "/k", script];
  spawnSync(join(import.meta.dirname, "wt.exe"), tab, {
    env: { ...process.env, TAVRENLY_STAND_INS: folder },
  });
  await expect.poll(log).toBe('["begun"]\n["begun"]\n');
});
