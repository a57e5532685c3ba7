import { readFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { updateDevice } from "../device/config.ts";
import { workspacesDir } from "../device/data-dir.ts";
import { agentsComputer } from "./agents-computer.testing.ts";
import { openMcpLogin, openTerminal } from "./terminal.ts";

let computer: ReturnType<typeof agentsComputer>;
beforeEach(() => {
  computer = agentsComputer();
});

test("a terminal opens as the settings say, in a command window without Windows Terminal, or tells why not", async () => {
  const { folder } = computer;
  const terminal = { scripts: folder, folder, title: "INB-1", command: "claude" };
  updateDevice({ terminal: "iterm" });
  expect(await openTerminal(terminal)).toBeNull();
  expect((await computer.start("wt")).args).toContain("INB-1");
  updateDevice({ terminal: "cmd" });
  expect(await openTerminal(terminal)).toBeNull();
  await computer.start("claude", 2);
  expect(computer.started("wt")).toHaveLength(1);

  updateDevice({ terminal: "wt" });
  vi.stubEnv("PATH", folder);
  expect(await openTerminal(terminal)).toBe("cmd.exe wasn't found on this computer.");
  for (const name of ["wt.exe", "cmd.exe"]) computer.program(name, "exit 3");
  expect(await openTerminal(terminal)).toBe("No terminal opened: cmd.exe ended with code 3.");
  expect(await openTerminal({ ...terminal, scripts: join(folder, "gone") })).toContain("ENOENT");
});

test("variables that could change what the script does stay out of it, and a line after the agent runs", async () => {
  const { folder } = computer;
  // npm installs agents as scripts, from which nobody returns who didn't call them.
  const agent = computer.write("npm/agent.cmd", "@echo off\r\nclaude %OTEL_A% %OTEL_B%\r\n");
  const env = { OTEL_A: "a=1, b", OTEL_B: "100%", Otel: "x", OTEL_1: "x", OTEL_C: "" };
  const after = 'codex "ended"';
  await openTerminal({ scripts: folder, folder, title: "INB-1", command: `"${agent}"`, env, after });
  expect((await computer.start("codex")).args).toEqual(["ended"]);
  expect(readFileSync(join(folder, "start.cmd"), "utf8").match(/^set "?O.*$/gm)).toEqual([
    'set "OTEL_A=a=1, b"',
  ]);
});

test("no agent starts in another folder than its own, and git sees nothing around a workspace", async () => {
  const { folder } = computer;
  const terminal = { scripts: folder, title: "INB-1", command: "claude" };
  updateDevice({ terminal: "cmd" });
  await openTerminal({ ...terminal, folder: join(folder, "gone (x86)"), after: 'codex "ended"' });
  const log = () => readFileSync(join(folder, "windows.log"), "utf8");
  await expect
    .poll(log)
    .toContain(`Tavrenly can't open "${join(folder, "gone (x86)")}", so no agent was started.`);
  expect([computer.started("claude"), computer.started("codex")]).toEqual([[], []]);

  vi.stubEnv("GIT_CEILING_DIRECTORIES", "/elsewhere");
  await openTerminal({ ...terminal, folder });
  expect((await computer.start("claude")).env.GIT_CEILING_DIRECTORIES).toBe(
    [workspacesDir(), "/elsewhere"].join(delimiter),
  );
  await openTerminal({ ...terminal, folder: "\\\\server\\share" });
  expect(readFileSync(join(folder, "start.cmd"), "utf8")).toContain('\r\npushd "\\\\server\\share" || (');
});

test("an agent signs in to the planner from a terminal in the user's home", async () => {
  expect(await openMcpLogin("codex")).toBeNull();
  const { args, folder, env } = await computer.start("codex");
  expect([args, folder]).toEqual([["mcp", "login", "tavrenly"], join(computer.folder, "home")]);
  expect(env.OMBRISK_TOKEN).toBeUndefined();
});
