import { expect, test } from "vitest";
import { sessionOf, taskOf } from "./records.testing.ts";
import { latestSessions, statesByTask } from "./task-states.ts";
import { createTranslator } from "./translate.ts";
import type { Language, Outcome, Session, Task, TaskEdge } from "./types.ts";

const NOW = new Date("2026-03-05T15:00");

test("each task's state is one line by the first rule that fits", () => {
  type Case = {
    task?: Partial<Task>;
    session?: Partial<Session>;
    held?: Outcome;
    /** The tasks it waits for, and the outcomes that hold them. */
    after?: [task: Partial<Task>, held?: Outcome][];
    state: string;
  };
  const at = "2026-03-05T14:05:30";
  const cases: Case[] = [
    { task: { status: "done" }, session: { status: "running" }, state: "done: Done | Done" },
    { task: { status: "done", completedAt: at }, state: "done: Done today | Done" },
    { task: { status: "done", completedAt: "2026-03-04T23:00:00" }, state: "done: Done yesterday | Done" },
    { task: { status: "done", completedAt: "2026-03-02T23:00:00" }, state: "done: Done Mon | Done" },
    { task: { status: "done", completedAt: "2026-02-26T01:00:00" }, state: "done: Done 26 Feb | Done" },
    { task: { status: "canceled" }, state: "done: Canceled | Canceled" },
    { session: { status: "starting" }, state: "running: Running in Claude Code | Claude Code, running" },
    { session: { status: "running", endedAt: at }, state: "idle: Computer offline | Computer offline" },
    { session: { finishedAt: at }, state: "waiting: Finished 14:05, waiting for you | Finished 14:05" },
    { session: {}, state: "waiting: Finished Mon 08:00, waiting for you | Finished Mon 08:00" },
    {
      task: { status: "review" },
      session: { finishedAt: at },
      held: "partial",
      state: "waiting: Partly done 14:05, waiting for you | Partly done 14:05",
    },
    {
      session: { finishedAt: "2026-02-01T10:00:00" },
      held: "blocked",
      state: "waiting: Blocked 1 Feb, needs you | Blocked 1 Feb",
    },
    { task: { status: "review" }, session: { status: "done" }, state: "active: In review | In review" },
    { task: { status: "progress", dueDate: "2026-03-05T16:00" }, state: "active: In progress | Due 16:00" },
    { task: { dueDate: "2026-03-05T16:00" }, state: "idle: Due 16:00 | Due 16:00" },
    {
      after: [[{ key: "WRK-3", status: "review" }, "blocked"]],
      state: "next: When you mark WRK-3 done | Waits for you",
    },
    {
      after: [
        [{ key: "WRK-12" }],
        [{ key: "DOC-3", status: "review" }, "partial"],
        [{ key: "WRKS-4", status: "canceled" }],
        [{ key: "WRK-5", status: "done" }],
      ],
      state: "queued: Waits for WRK-12, DOC-3 and WRKS-4 | Waits for 12, DOC-3 and WRKS-4",
    },
    { task: { status: "backlog" }, after: [[{ status: "review" }]], state: "next: Ready to start | Ready" },
    { task: { status: "backlog", plannedDate: "2026-03-05" }, state: "idle: Backlog | Backlog" },
    { task: { plannedDate: "2026-03-05" }, state: "idle: Planned for today | Planned" },
    { task: { plannedDate: "2026-03-11", dueDate: "2026-03-05" }, state: "idle: Planned Wed | Planned" },
    { task: { plannedDate: "2026-03-12" }, state: "idle: Planned 12 Mar | Planned" },
    { state: "idle: Todo | Todo" },
  ];
  const inPolish = new Map([
    ["Finished Mon 08:00, waiting for you", "Ukończone pon. 08:00, czeka na Ciebie"],
    ["Waits for WRK-12, DOC-3 and WRKS-4", "Czeka na WRK-12, DOC-3 i WRKS-4"],
    ["Planned 12 Mar", "Zaplanowane: 12 mar"],
  ]);
  for (const { task, session, held, after = [], state } of cases) {
    const outcomes = new Map<number, Outcome>(held ? [[1, held]] : []);
    const edges: TaskEdge[] = [{ id: 0, fromTaskId: 1, toTaskId: 2 }];
    const tasks = [taskOf(1, task)];
    for (const [index, [before, outcome]] of after.entries()) {
      const id = index + 2;
      tasks.push(taskOf(id, before));
      edges.push({ id, fromTaskId: id, toTaskId: 1 });
      if (outcome) outcomes.set(id, outcome);
    }
    const latest = latestSessions(
      session ? [sessionOf(1, session), sessionOf(1, { status: "running" })] : [],
    );
    const stateIn = (language: Language) =>
      statesByTask(tasks, tasks, latest, edges, outcomes, NOW, createTranslator(language))[1]!;
    const { text, short, tone } = stateIn("en");
    expect(`${tone}: ${text} | ${short}`).toBe(state);
    if (inPolish.has(text)) expect(stateIn("pl").text).toBe(inPolish.get(text));
  }
});
