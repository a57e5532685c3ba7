import { beforeEach, expect, test, vi } from "vitest";
import { thisDevice } from "../../agents/this-device.ts";
import { createTranslator } from "../../domain/translate.ts";
import { agentsComputer } from "../../sessions/agents-computer.testing.ts";
import { approvalItems, askForChanges } from "../../sessions/approvals.ts";
import { store } from "../../store/facade.ts";
import { plannerActions as actions } from "./index.ts";

let computer: ReturnType<typeof agentsComputer>;
beforeEach(() => {
  computer = agentsComputer();
  return () => vi.restoreAllMocks();
});

test("a task starts here, or on the computer that it belongs to or that has what it needs", async () => {
  computer.write("claude/.claude.json", { mcpServers: { docs: {} } });
  const task = await store.createTask({ title: "Task", needs: ["docs", "Gmail"] });
  const bound = vi.spyOn(store, "getTask").mockResolvedValueOnce({ ...task, deviceId: "laptop" });
  expect(await actions.startSessionAction(task.id, null, null, true)).toEqual({
    ok: false,
    error: `${task.key} runs on another computer.`,
    remote: true,
    deviceId: "laptop",
    pinned: true,
  });
  bound.mockRestore();

  const desk = await thisDevice();
  const extras = { mcp: ["docs"], plugins: [], skills: 0, hooks: [], account: ["Gmail"] };
  const agents = { ...desk.agents, claude: { ...desk.agents.claude, extras } };
  vi.spyOn(store, "listDevices").mockResolvedValue([{ ...desk, id: "laptop", name: "Laptop", agents }]);
  expect(await actions.startSessionAction(task.id, null)).toEqual({
    ok: false,
    error: `${task.key} needs Gmail, which Claude Code doesn't have on this computer. Laptop has everything it needs.`,
    remote: true,
    deviceId: "laptop",
    pinned: false,
    missingHere: ["Gmail"],
  });
  const { message = "" } = await actions.startSessionAction(task.id, null, null, true);
  expect(message).toBe(
    `Started ${task.key} in a new terminal. Claude Code doesn't have Gmail here, which ${task.key} needs.`,
  );
  expect(createTranslator("pl").generated(message)).toBe(
    `Uruchomiono ${task.key} w nowym terminalu. Claude Code nie ma tu narzędzi, których wymaga ${task.key}: Gmail.`,
  );
  expect(await actions.startSessionAction(task.id, null, "moon" as "cloud")).toMatchObject({ ok: false });
});

test("a session whose terminal is gone opens in a new one, where its agent asks again", async () => {
  const { id: taskId, key } = await store.createTask({ title: "Task", status: "progress" });
  const { id } = await store.createSession({ taskId, agent: "claude", status: "running" });
  const expiresAt = new Date(Date.now() + 60_000).toISOString();
  const ask = await store.createAsk({ sessionId: id, kind: "question", text: "Which?", expiresAt });
  const statusOfAsk = async () => (await store.getAsk(ask.id))?.status;
  expect(await actions.resumeSessionAction(id)).toMatchObject({
    ok: false,
    error: expect.stringContaining("still running in its terminal"),
  });
  expect(await statusOfAsk()).toBe("pending");
  expect(await actions.reopenSessionAction(id)).toMatchObject({
    ok: true,
    message: "Reopened in a new terminal",
  });
  expect(await statusOfAsk()).toBe("withdrawn");

  expect(await actions.finishSessionAction(id)).toMatchObject({
    ok: true,
    message: `${key} waits for your check`,
  });
  expect(await actions.finishSessionAction(id)).toEqual({ ok: false, error: "The session isn't running" });
  await askForChanges((await store.getSession(id))!, (await store.getTask(taskId))!, "Some");
  expect(await actions.requestChangesAction(id, "More")).toMatchObject({ ok: true });
  expect(approvalItems([])).toEqual([]);
  expect(await actions.closeSessionAction(id)).toMatchObject({ ok: true });
  expect((await store.getTask(taskId))?.status).toBe("todo");
  expect(await actions.markSessionDoneAction(id)).toMatchObject({ ok: true });
  expect((await store.getTask(taskId))?.status).toBe("done");
});

test("a permission whose agent waited for a server that was killed is answered in its terminal", async () => {
  const { id: taskId } = await store.createTask({ title: "Task" });
  const { id: sessionId } = await store.createSession({ taskId, agent: "claude", status: "running" });
  vi.useFakeTimers({ toFake: ["Date"], now: performance.timeOrigin - 1000 });
  const expiresAt = new Date(Date.now() + 600_000).toISOString();
  const { id } = await store.createAsk({ sessionId, kind: "permission", text: "Bash: ls", expiresAt });
  vi.useRealTimers();
  expect(await actions.answerAskAction(id, "allow")).toMatchObject({
    message: "Answer it in the agent's terminal.",
  });
  expect((await store.getAsk(id))?.status).toBe("withdrawn");
});
