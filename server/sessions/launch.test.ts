import { readFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { checkThisDevice } from "../agents/tools.ts";
import { updateDevice } from "../device/config.ts";
import { isPrivate } from "../device/private.testing.ts";
import { principalFor } from "../device/tokens.ts";
import { store } from "../store/facade.ts";
import { localStore } from "../store/local/index.ts";
import { agentsComputer } from "./agents-computer.testing.ts";
import { type LaunchOptions, startSession } from "./launch.ts";

let computer: ReturnType<typeof agentsComputer>;
beforeEach(() => {
  computer = agentsComputer();
  // The & is there to be dropped: the event below speaks of Desk co.
  updateDevice({ name: "Desk & co" });
});

test("an agent opens in a terminal with all it needs, and nothing of the server", async () => {
  // These two stand in the server's own environment and must not be handed down to the agent.
  vi.stubEnv("OMBRISK_DATA_KEY", "secret");
  vi.stubEnv("CLAUDECODE", "1");
  const area = await store.createArea({ name: "Development", color: "#3b82f6" });
  // Quotes and & would be trouble on a command line. In the arguments below the title has become
  // Fix login logout.
  const task = await store.createTask({ title: "Fix “login” & logout", areaId: area.id });
  const result = await startSession(task.id, { reason: "you" });
  const { id, key } = task;
  if (!result.ok) throw new Error(result.error);
  const { session } = result;
  expect(result.message).toBe(`Started ${key} in a new terminal`);
  expect(session).toMatchObject({ status: "starting", agent: "claude", branch: null });
  expect(await computer.events(session.id)).toEqual([
    "started: Opened Claude Code in a terminal on Desk co: you started it here. Waiting for the agent to check in.",
  ]);
  expect(await store.getTask(id)).toMatchObject({ status: "progress", agent: "claude" });

  const { args, env, folder } = await computer.start("claude");
  // The task names no folder, so it gets one of its own under workspaces, named by its key in
  // lower case.
  expect(folder).toBe(join(computer.folder, "workspaces", key.toLowerCase()));
  // The token the agent receives stands for this session and this task.
  expect(principalFor(env.OMBRISK_TOKEN!)).toEqual({ kind: "session", sessionId: session.id, taskId: id });
  // Of all names with these beginnings only the token is left, so neither variable set above came
  // through.
  expect(Object.keys(env).filter((name) => /^(OMBRISK_|CLAUDECODE)/.test(name))).toEqual(["OMBRISK_TOKEN"]);
  // Looks only at the arguments from --session-id on. The whole instruction has to arrive as one
  // argument, spaces included.
  expect(args.slice(args.indexOf("--session-id"))).toEqual([
    "--session-id",
    session.cliSessionId,
    "-n",
    `${key} Fix login logout`,
    `Task title: Fix login logout. Use the task title as the session name. Tavrenly task ${key}, session ${session.id}. Call the tavrenly MCP tool start_task with task ${key} and session ${session.id}, then follow the instructions it returns.`,
  ]);
  const script = join(computer.folder, "sessions", session.id, "start.cmd");
  expect(isPrivate(script)).toBe(true);
  expect(readFileSync(script, "utf8")).toContain(`title ${key} · Claude Code\r\n`);
});

test("of two starts at once one makes a session", async () => {
  const { id, key } = await store.createTask({ title: "Task" });
  // Neither call waits for the other, and they ask for different agents. The task still takes only
  // one session, that of the first call.
  const results = await Promise.all([
    startSession(id, { reason: "you" }),
    startSession(id, { reason: "you", agent: "codex" }),
  ]);
  expect(results).toMatchObject([{ ok: true }, { ok: false, error: `${key} already has a running session` }]);
  expect(await store.listSessions()).toHaveLength(1);
});

test("what can't start says why and leaves no trace", async () => {
  const { id, key } = await store.createTask({ title: "Task" });
  // Gives the reason of a refusal. A start that worked gives an empty string, which would fail the
  // comparisons below.
  const refusalOf = async (options: Partial<LaunchOptions> = {}) => {
    const result = await startSession(id, { reason: "you", ...options });
    return result.ok ? "" : result.error;
  };
  const folder = join(computer.folder, "workspaces", key.toLowerCase());
  // What the user would have allowed for this task as it stands. The first case changes the folder
  // alone, which is enough to be refused.
  const allowed = { key, agent: "claude", folder, surface: "terminal", modelSettings: null } as const;
  expect(await refusalOf({ expect: { ...allowed, folder: "/elsewhere" } })).toContain(
    `${key} changed after you allowed it`,
  );
  await store.updateTask(id, { agent: "human" });
  expect(await refusalOf()).toContain("is marked as yours");
  // The steps build on each other: this lifts the mark as yours and brings in a model that can't
  // be used. Once the settings are removed, the task is left with codex for the cases that follow.
  await store.updateTask(id, {
    agent: "codex",
    modelSettings: { agent: "codex", model: "gpt-old", effort: null, speed: null },
  });
  expect(await refusalOf()).toContain("This model is no longer available");
  await store.updateTask(id, { modelSettings: null });

  // Nobody looked for the agents yet: the terminal's folder may hold a program of that name.
  const folders = process.env.PATH!.split(delimiter);
  // Takes the folder of the made-up agents out of PATH, so codex can't be found there.
  vi.stubEnv("PATH", folders.filter((folder) => !folder.endsWith("agents")).join(delimiter));
  expect(await refusalOf()).toBe("codex wasn't found on this computer.");
  computer.write("powershell.txt", "OpenAI.Codex||\r\n");
  // From here on it is known which apps are installed, so the same missing program gives a message
  // that points to the Codex app.
  await checkThisDevice("");
  expect(await refusalOf({ surface: "terminal" })).toBe(
    "The Codex CLI (codex) isn't installed on this computer. Run it in the Codex app instead.",
  );
  expect(await refusalOf({ agent: "claude", surface: "desktop" })).toBe(
    "The Claude app isn't installed on this computer.",
  );
  expect([await store.listSessions(), (await store.getTask(id))?.status]).toEqual([[], "todo"]);
  // Only the app is there.
  expect(
    await startSession(id, { reason: "you", expect: { ...allowed, agent: "codex", surface: "desktop" } }),
  ).toMatchObject({ ok: true });
});

test("a session whose agent couldn't be opened has failed, and its task waits as before", async () => {
  const bin = computer.program("bin/claude", "exit");
  const failed = async () => {
    const { id } = await store.createTask({ title: "Task" });
    expect(await startSession(id, { reason: "you" })).toMatchObject({ ok: false });
    const session = (await store.latestSession(id))!;
    expect(session).toMatchObject({ status: "failed", endedAt: session.startedAt });
    expect((await store.getTask(id))?.status).toBe("todo");
    return session.note;
  };
  // Only the folder of claude is left in PATH. The agent is found, but cmd.exe, which is needed to
  // open it, isn't.
  vi.stubEnv("PATH", join(bin, ".."));
  expect(await failed()).toBe("cmd.exe wasn't found on this computer.");
  // What the agent is started with can't be written.
  vi.spyOn(store, "createSession").mockImplementationOnce(async (input) => {
    const session = await localStore.createSession(input);
    computer.write(`sessions/${session.id}`, "in the way");
    return session;
  });
  expect(await failed()).toContain("EEXIST");
});

test("the installed agent opens, not one that lies in the project's folder", async () => {
  // A program named claude in the project's folder, which would leave a file behind if it were
  // run.
  const trap = computer.program("repository/claude", `touch '${computer.folder}/trap'`);
  const { id } = await store.createTask({ title: "Task" });
  await store.updateTask(id, { folder: join(trap, "..") });
  expect(await startSession(id, { reason: "you" })).toMatchObject({ ok: true });
  // The installed agent recorded its start, with the project's folder as its working folder
  // although the other claude lies there.
  expect((await computer.start("claude")).folder).toBe(join(trap, ".."));
});
