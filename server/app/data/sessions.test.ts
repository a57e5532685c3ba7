import { expect, test } from "vitest";
import { projectOf, sessionOf, taskOf } from "../../domain/records.testing.ts";
import type { OtherSession, Session } from "../../domain/types.ts";
import {
  attachableTasks,
  endOf,
  groupSessions,
  initialSession,
  nextInLine,
  outsideGroups,
  startableTasks,
} from "./sessions.ts";

const session = (id: string, status: Session["status"], startedAt: string, change: Partial<Session> = {}) =>
  sessionOf(1, { id, status, startedAt, ...change });

const grouped = (sessions: Session[], asked: string | null = null) =>
  groupSessions(sessions, {
    needsUser: ({ id }) => id.startsWith("asks"),
    isOff: ({ deviceId }) => deviceId === "off",
    endOf: (ended) => endOf(ended, undefined, undefined),
    today: "2026-03-03",
    asked,
  });

const idsOf = (groups: ReturnType<typeof grouped>) =>
  Object.fromEntries(groups.map(({ id, items }) => [id, items.map((item) => item.id).join(" ")]));

test("sessions are grouped by what they need from the user", () => {
  const sessions = [
    session("late", "finished", "2026-03-03T08:00", { finishedAt: "2026-03-03T12:00" }),
    session("asks-new", "starting", "2026-03-03T09:30"),
    session("early", "finished", "2026-03-03T11:00"),
    session("asks-old", "running", "2026-03-02T09:00", { deviceId: "off" }),
    session("run-new", "running", "2026-03-03T10:00"),
    session("run-old", "running", "2026-03-01T10:00"),
    session("new", "starting", "2026-03-03T11:59"),
    session("rests", "running", "2026-03-02T10:00", { deviceId: "off" }),
    session("failed", "failed", "2026-03-03T00:00"),
    session("closed", "closed", "2026-03-01T10:00", { endedAt: "2026-03-03T10:00" }),
    session("done", "done", "2026-03-02T23:59"),
  ];
  const groups = grouped(sessions);
  expect(idsOf(groups)).toEqual({
    finished: "late early",
    attention: "asks-old asks-new",
    starting: "new",
    running: "run-old run-new",
    off: "rests",
    today: "closed failed",
    earlier: "done",
  });
  expect(groups.map(({ id }) => id).join(" ")).toBe("finished attention starting running off today earlier");

  const initial = (of: Session[], asked: string | null = null) => initialSession(grouped(of, asked), asked);
  expect(initial(sessions, "closed")).toBe("closed");
  expect(initial(sessions, "gone")).toBe("late");
  expect(initial(sessions.slice(3))).toBe("asks-old");
  expect(initial(sessions.slice(4))).toBe("run-old");
  expect(initial(sessions.slice(8))).toBe("failed");
  expect(initial([])).toBeNull();
});

test("of those that ended earlier, thirty are listed and the one asked for", () => {
  const day = (n: number) => `2026-01-${String(n + 1).padStart(2, "0")}T10:00`;
  const sessions = Array.from({ length: 31 }, (_, n) => session(`s${n}`, "closed", day(n)));
  sessions.push(session("old", "closed", "2025-12-01T10:00"), session("older", "closed", "2025-11-01T10:00"));
  const earlier = (asked: string | null) => idsOf(grouped(sessions, asked)).earlier!.split(" ");
  expect(earlier(null)).toHaveLength(30);
  expect(earlier("s5")).toHaveLength(30);
  expect(earlier("older").slice(-2)).toEqual(["s1", "older"]);
});

test("a session that is done ended when its work was checked", () => {
  const done = session("a", "done", "start");
  const task = taskOf(1, { completedAt: "completed" });
  expect(endOf({ ...done, endedAt: "ended" }, "checked", task)).toBe("checked");
  expect(endOf({ ...done, finishedAt: "finished" }, undefined, task)).toBe("finished");
  expect(endOf(done, undefined, task)).toBe("completed");
  expect(endOf({ ...done, status: "closed" }, "checked", task)).toBe("start");
});

test("the next in line is the first open task that waits", () => {
  const tasks = [taskOf(2, { status: "done" }), taskOf(3, { sortOrder: 9 }), taskOf(4), taskOf(5)];
  const edges = [2, 3, 4, 99].map((toTaskId, id) => ({ id, fromTaskId: 1, toTaskId }));
  const byId = new Map(tasks.map((task) => [task.id, task]));
  expect(nextInLine(1, [...edges, { id: 9, fromTaskId: 2, toTaskId: 5 }], byId)?.id).toBe(4);
  expect(nextInLine(5, edges, byId)).toBeNull();
});

test("agents are offered the tasks that are theirs, the most urgent first", () => {
  const projects = [
    projectOf("codex", { agent: "codex", sort: 2 }),
    projectOf("mine", { agent: "human" }),
    projectOf("open", { sort: 1 }),
  ];
  const tasks = [
    taskOf(1, { agent: "claude" }),
    taskOf(2, { agent: "claude", priority: 4 }),
    taskOf(3, { projectId: "codex", priority: 4 }),
    taskOf(4, { agent: "claude", status: "progress" }),
    taskOf(5, { agent: "claude", status: "progress", priority: 1 }),
    taskOf(6, { projectId: "codex", agent: "human" }),
    taskOf(7, { projectId: "mine" }),
    taskOf(8, { projectId: "open" }),
    taskOf(9, { agent: "codex", status: "review" }),
  ];
  const startable = startableTasks(tasks, projects, new Set([5]));
  expect(startable.map(({ id, agent }) => `${id} ${agent}`)).toEqual([
    "4 claude",
    "3 codex",
    "2 claude",
    "1 claude",
  ]);
  const attachable = attachableTasks(tasks, projects, new Set([5]));
  expect(attachable.map(({ id }) => id)).toEqual([7, 8, 3, 1, 2, 4, 5, 9]);
  expect(attachable.filter(({ busy }) => busy).map(({ id }) => id)).toEqual([5]);
});

test("sessions from outside go once they are attached, and their computer with the last of them", () => {
  const outside = (ref: string, change: Partial<OtherSession> = {}): OtherSession => ({
    harness: "codex-cli",
    ref,
    title: "",
    place: "",
    projectId: null,
    state: "idle",
    startedAt: "",
    activeAt: "",
    ...change,
  });
  const computer = (id: string, sessions: OtherSession[]) => ({
    ...{ id, computer: id, here: false, online: true, sessions },
  });
  const groups = outsideGroups(
    [
      computer("a", [outside("1", { projectId: "site" }), outside("2", { harness: "claude-app", cli: "3" })]),
      computer("b", [outside("4")]),
    ],
    new Set(["2", "3", "4"]),
    [projectOf("site", { name: "Website" })],
  );
  expect(groups).toMatchObject([{ id: "a", sessions: [{ ref: "1", project: "Website" }] }]);
});
