import { addDaysStr, toDateStr } from "../server/domain/dates.ts";
import { db, tx } from "../server/store/local/db.ts";

const TASKS = 10_000;
const PROJECTS = 60;
const SESSIONS = 2_000;
/** Of the sessions, the newest ones: agents at work, and before them those that wait for the user. */
const AT_WORK = 6;
const WAITING = 20;
const EVENTS = 1_500;

const VERBS = [
  "Review",
  "Write",
  "Call about",
  "Fix",
  "Prepare",
  "Send",
  "Plan",
  "Order",
  "Test",
  "Translate",
];
const MATTERS = [
  "the budget",
  "the import",
  "a quote",
  "the slides",
  "the login page",
  "the tyres",
  "chapter 4",
];
const AREAS = ["work", "personal", "health", "learning", "dev"];
const KEYS = ["WRK", "PER", "HLT", "LRN", "DEV"];

/** Fills the new, empty plan of this process with what three busy years leave behind. Every run makes the same. */
export function fillPlan(): void {
  const today = toDateStr(new Date());
  const day = (days: number) => addDaysStr(today, days);
  const stamp = (days: number) => `${day(days)}T09:30:00`;

  tx(() => {
    const plan = db();
    for (let n = 0; n < PROJECTS; n++) {
      plan.insert("projects", {
        id: `project-${n}`,
        area_id: AREAS[n % 5]!,
        name: `Project ${n}`,
        start_date: day(n * 18 - 1000),
        target_date: day(n * 18 - 900),
        sort: n,
      });
    }
    for (let n = 1; n <= TASKS; n++) {
      // The older a task, the surer it is done: some 1,500 are still open.
      const age = Math.round(((TASKS - n) / TASKS) * 1000);
      const done = age > 60 ? n % 11 !== 0 : n % 3 === 0;
      const planned = n % 4 === 0 ? null : day((n % 45) - 15 - (done ? age : 0));
      plan.insert("tasks", {
        id: n,
        key: `${KEYS[n % 5]}-${n}`,
        area_id: AREAS[n % 5]!,
        project_id: n % 3 === 0 ? null : `project-${Math.floor(((1000 - age) / 1001) * PROJECTS)}`,
        title: `${VERBS[n % 10]} ${MATTERS[n % 7]} ${n}`,
        description:
          n % 2 === 0 ? "What it is about, where the papers lie and whom to ask. ".repeat((n % 5) + 1) : "",
        status: done ? "done" : ["todo", "todo", "todo", "backlog", "progress", "review"][n % 6]!,
        priority: n % 5,
        due_date: n % 3 === 0 ? day((n % 60) - 10 - (done ? age : 0)) : null,
        planned_date: planned,
        estimate_min: 15 * ((n % 8) + 1),
        labels: n % 4 === 0 ? '["finance"]' : "[]",
        agent: n % 5 === 4 ? "claude" : null,
        sort_order: n,
        created_at: stamp(-age - 3),
        updated_at: stamp(-age),
        completed_at: done ? stamp(-age) : null,
      });
      if (n % 5 === 0) {
        for (const sort of [0, 1, 2]) {
          plan.insert("subtasks", { task_id: n, title: `Step ${sort + 1}`, done: done || sort === 0, sort });
        }
      }
      if (n % 50 === 0) plan.insert("edges", { from_task_id: n - 7, to_task_id: n });
    }
    for (let n = 0; n < EVENTS; n++) {
      const date = day(n - 1200);
      plan.insert("events", {
        title: `Meeting ${n}`,
        area_id: AREAS[n % 5]!,
        start_at: `${date}T14:00`,
        end_at: `${date}T15:00`,
        recurrence: n % 50 === 0 ? "weekly" : null,
      });
    }
    for (let n = 0; n < SESSIONS; n++) {
      const task = (n + 1) * 5 - 1;
      const at = stamp(Math.round((task - TASKS) / 10));
      const id = n.toString(16).padStart(16, "0");
      const left = SESSIONS - n;
      const isLive = left <= AT_WORK;
      const waits = !isLive && left <= AT_WORK + WAITING;
      plan.insert("sessions", {
        id,
        task_id: task,
        agent: "claude",
        branch: `agent/dev-${task}`,
        status: isLive ? "running" : waits ? "finished" : "done",
        started_at: at,
        finished_at: isLive ? null : at,
        ended_at: isLive ? null : at,
        note: "The change is in and its tests pass.",
      });
      for (const kind of ["started", "picked_up", "progress", ...(isLive ? [] : ["finished"])]) {
        plan.insert("session_events", { session_id: id, at, kind, text: "The change is in." });
      }
      plan.insert("reports", {
        session_id: id,
        task_id: task,
        summary: "The change is in and its tests pass.",
        details: "- Where the work lies\n- What was left out\n- How it was tried",
        created_at: at,
      });
    }
  });
}
