import { readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { updateDevice } from "../device/config.ts";
import { principalFor } from "../device/tokens.ts";
import { store } from "../store/facade.ts";
import { agentsComputer } from "./agents-computer.testing.ts";
import { startSession } from "./launch.ts";

let computer: ReturnType<typeof agentsComputer>;
beforeEach(() => {
  computer = agentsComputer();
  updateDevice({ name: "Desk & co" });
});

test("an agent opens in a terminal with all it needs, and nothing of the server", async () => {
  vi.stubEnv("OMBRISK_DATA_KEY", "secret");
  vi.stubEnv("CLAUDECODE", "1");
  const area = await store.createArea({ name: "Development", color: "#3b82f6" });
  const task = await store.createTask({ title: "Fix “login” & logout", areaId: area.id });
  const result = await startSession(task.id, { reason: "you" });
  const { id, key } = task;
  if (!result.ok) throw new Error(result.error);
  const { session } = result;
  expect(result.message).toBe(`Started ${key} in a new terminal`);
  expect(session).toMatchObject({
    status: "starting",
    agent: "claude",
    branch: `agent/${key.toLowerCase()}`,
  });
  expect(await computer.events(session.id)).toEqual([
    "started: Opened Claude Code in a terminal on Desk co: you started it here. Waiting for the agent to check in.",
  ]);
  expect(await store.getTask(id)).toMatchObject({ status: "progress", agent: "claude" });

  const { args, env, folder } = await computer.start("claude");
  expect(folder).toBe(join(computer.folder, "workspaces", key.toLowerCase()));
  expect(principalFor(env.OMBRISK_TOKEN!)).toEqual({ kind: "session", sessionId: session.id, taskId: id });
  expect(Object.keys(env).filter((name) => /^(OMBRISK_|CLAUDECODE)/.test(name))).toEqual(["OMBRISK_TOKEN"]);
  expect(args.slice(args.indexOf("--session-id"))).toEqual([
    "--session-id",
    session.cliSessionId,
    "-n",
    `${key} Fix login logout`,
    `Task title: Fix login logout. Use the task title as the session name. Tavrenly task ${key}, session ${session.id}. Call the tavrenly MCP tool start_task with task ${key} and session ${session.id}, then follow the instructions it returns.`,
  ]);
  const script = join(computer.folder, "sessions", session.id, "start.cmd");
  expect(statSync(script).mode & 0o777).toBe(0o600);
  expect(readFileSync(script, "utf8")).toContain(`title ${key} · Claude Code\r\n`);
});

test("of two starts at once one makes a session", async () => {
  const { id, key } = await store.createTask({ title: "Task" });
  const results = await Promise.all([
    startSession(id, { reason: "you" }),
    startSession(id, { reason: "you", agent: "codex" }),
  ]);
  expect(results).toMatchObject([{ ok: true }, { ok: false, error: `${key} already has a running session` }]);
  expect(await store.listSessions()).toHaveLength(1);
});
