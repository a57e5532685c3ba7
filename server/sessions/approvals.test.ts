import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { projectFolder } from "../device/bindings.ts";
import type { Task } from "../domain/types.ts";
import { store } from "../store/facade.ts";
import { agentsComputer } from "./agents-computer.testing.ts";
import {
  approvalItems,
  approve,
  askForChanges,
  askToResume,
  askToStart,
  clearApprovals,
  deny,
  followFolders,
} from "./approvals.ts";
import { approveFolder, askForFolder } from "./folder-requests.ts";

const MINUTE = 60_000;

let computer: ReturnType<typeof agentsComputer>;
let settled: unknown[];
beforeEach(() => {
  computer = agentsComputer();
  settled = [];
  for (const name of ["settleLaunchRequest", "settleFolderRequest"] as const) {
    const spy = vi.spyOn(store, name).mockImplementation(async (...input: unknown[]) => {
      settled.push(input);
    });
    onTestFinished(() => spy.mockRestore());
  }
  onTestFinished(clearApprovals);
});

const until = (minutes: number) => ({ at: Date.now(), until: Date.now() + minutes * MINUTE });

async function handedBack(task: Task) {
  const session = await store.createSession({ taskId: task.id, agent: "codex", status: "finished" });
  await store.updateTask(task.id, { status: "review" });
  return session;
}

test("an agent that wants a session asks once, and gets it when the user allows it", async () => {
  const task = await store.createTask({ title: "Fix login", needs: ["supabase"] });
  const approval = (await askToStart(task, { agent: "codex", from: "agent" }))!;
  expect(await askToStart(task, { from: "agent" })).toBe(approval);
  expect(approvalItems([task])).toMatchObject([
    {
      kind: "start",
      key: task.key,
      title: "Fix login",
      agent: "Codex · Terminal",
      folder: join(computer.folder, "workspaces", task.key.toLowerCase()),
      from: "an agent over MCP",
      missing: ["supabase"],
    },
  ]);
  await askToStart(task, { from: "elsewhere", request: { requestId: "again", ...until(10) } });
  const [first, second] = await Promise.all([approve(approval.id), approve(approval.id)]);
  expect([first, second]).toMatchObject([
    { ok: true, session: { agent: "codex", taskId: task.id } },
    { ok: false, error: "That request expired. Ask for the session again." },
  ]);
  const [session, ...others] = await store.listSessions({ taskId: task.id });
  expect([others, approvalItems([])]).toEqual([[], []]);
  expect(settled, "who asked for the same has it").toEqual([
    ["again", "launched", { sessionId: session!.id, note: undefined }],
  ]);
});

test("what is allowed is what the user saw, and whoever asked hears how it went", async () => {
  const task = await store.createTask({ title: "Task", agent: "codex" });
  const session = await handedBack(task);
  const elsewhere = (requestId: string) => ({ requestId, ...until(10) });

  await askForChanges(session, task, "Blue", elsewhere("older"));
  const long = `${"a".repeat(199)} b`;
  await askForChanges(session, task, long, elsewhere("changes"));
  await askToResume(session, task, "desktop", elsewhere("resume"));
  await askToStart(task, { from: "agentElsewhere", request: elsewhere("start") });
  await askToStart(task, { from: "elsewhere", request: elsewhere("refused") });
  expect(approvalItems([]).map(({ title, agent, from, changes }) => [title, agent, from, changes])).toEqual([
    [
      "",
      "Codex · Terminal",
      `the web app or another computer, sending the session back with changes: “${"a".repeat(199)}…”`,
      long,
    ],
    ["", "Codex · Desktop app", "the web app or another computer, resuming its session", null],
    ["", "Codex · Terminal", "an agent, from elsewhere", null],
    ["", "Codex · Terminal", "the web app or another computer", null],
  ]);

  await store.updateTask(task.id, { folder: computer.folder });
  const answers = [await approve("changes"), await approve("resume"), await approve("start")];
  deny("refused");
  const errors = answers.map((answer) => (answer.ok ? "" : answer.error));
  expect(errors).toEqual([
    expect.stringContaining("changed after you saw the request"),
    expect.stringContaining("Ask to resume it again."),
    expect.stringContaining("changed after you allowed it"),
  ]);
  expect(settled).toEqual([
    ["older", "failed", { note: "A newer request for the same session replaced it" }],
    ...["changes", "resume", "start"].map((id, at) => [id, "failed", { note: errors[at] }]),
    ["refused", "denied", { note: "Refused on the computer" }],
  ]);
  expect(computer.started("codex")).toEqual([]);
});

test("a session that waits follows to the folder that the user allows for its project", async () => {
  const project = await store.createProject({ name: "Site", areaId: "work" });
  const task = await store.createTask({ title: "Task", agent: "codex", projectId: project.id });
  const { id } = (await askToStart(task, { from: "agent" }))!;
  const back = await handedBack(await store.createTask({ title: "Other", projectId: project.id }));
  const changes = (await askForChanges(back, (await store.getTask(back.taskId))!, "Blue"))!;
  const folder = join(computer.write("site/a.txt", ""), "..");
  const request = { requestId: "folder", ...until(30) };
  await askForFolder({ kind: "project", id: project.id }, folder, "agent", request);
  await approveFolder("folder");
  await followFolders();
  expect(approvalItems([])).toMatchObject([
    { id, folder },
    { id: changes.id, folder },
  ]);
  expect(await approve(id)).toMatchObject({ ok: true });
  expect((await computer.start("codex")).folder).toBe(folder);
  expect(await approve(changes.id)).toMatchObject({ ok: true });
});

test("a start that breaks off is told like one that was refused", async () => {
  const task = await store.createTask({ title: "Task", agent: "codex" });
  await askToStart(task, { from: "elsewhere", request: { requestId: "start", ...until(10) } });
  const spy = vi.spyOn(store, "createSession").mockRejectedValueOnce(new Error("The disk is full."));
  onTestFinished(() => spy.mockRestore());
  expect(await approve("start")).toEqual({ ok: false, error: "The disk is full." });
  expect(settled).toEqual([["start", "failed", { note: "The disk is full." }]]);
});

test("a folder is set once the user allows it, and only the one asked for last", async () => {
  const project = await store.createProject({ name: "Site", areaId: "work" });
  const target = { kind: "project", id: project.id } as const;
  const older = join(computer.write("older/a.txt", ""), "..");
  const newer = join(computer.write("newer/a.txt", ""), "..");
  await askForFolder(target, older, "elsewhere", { requestId: "older", ...until(30) });
  await askForFolder(target, newer, "agentElsewhere", { requestId: "newer", ...until(30) });
  expect(approvalItems([])).toMatchObject([{ kind: "folder", key: "", title: "Site", folder: newer }]);
  expect(await approveFolder("newer")).toEqual({ ok: true, message: `Site uses ${newer} here now` });
  expect(projectFolder(project.id)).toBe(newer);
  expect(settled).toEqual([
    ["older", "failed", "A newer request for the same folder replaced it"],
    ["newer", "done", "Set on the computer"],
  ]);

  const late = await askForFolder({ kind: "area", id: "work" }, older, "agent", {
    requestId: "late",
    at: Date.now() - 1,
    until: Date.now(),
  });
  expect(late).toMatchObject({ name: "Work's workspace" });
  expect(await approveFolder("late")).toMatchObject({ ok: false, error: expect.stringContaining("expired") });
  expect(await askForFolder({ kind: "task", id: "1.5" }, older, "agent")).toBe("That task is gone.");
  expect(await askForFolder(target, join(older, "b"), "agent")).toContain("That folder doesn't exist.");
});
