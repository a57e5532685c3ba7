import { expect, test } from "vitest";
import { AREAS } from "./area.ts";
import { ATTACHMENTS } from "./attachment.ts";
import { EVENTS } from "./event.ts";
import { importedPlan } from "./imported.ts";
import { noRows, type PlanTable } from "./plan.ts";
import { PROJECTS } from "./project.ts";
import { REPORTS } from "./report.ts";
import { SESSION_EVENTS, SESSIONS } from "./session.ts";
import type { Columns } from "./table.ts";
import { SUBTASKS, TASKS } from "./task.ts";

const COMPUTER = "0b7f4b8e-8a53-4c4e-9d55-5f1f9f0c7a11";
const NOW = "2026-03-05T14:30:00";
const AT = "2026-01-02T03:04:05";

const imported = (table: PlanTable, rows: Columns[]) =>
  importedPlan({ ...noRows(), [table]: rows }, { deviceId: COMPUTER, now: NOW })[table];

const IMAGE = { id: "0123456789abcdef", file: "0123456789abcdef.png", mime: "image/png", bytes: 1 };

/** What a row holds, and what becomes of it; null where the row goes. */
const CASES: [PlanTable, Columns, Columns | null][] = [
  [
    "areas",
    { name: "  Home ", key: "hom", color: "#abcdef" },
    { name: "Home", key: "HOM", color: "#abcdef" },
  ],
  [
    "areas",
    { name: " ", key: "A", color: "red", sort: "x" },
    { name: "Area", key: "XXX", color: "#6A8DC3", sort: 0 },
  ],
  ["areas", { name: "A", icon: "no such icon", picture: "AAAA" }, { icon: null, picture: null }],
  [
    "projects",
    {
      name: null,
      start_date: "soon",
      target_date: "2026-02-03",
      agent: "human",
      device_id: "old",
      sort: 2e9,
    },
    {
      name: "Project",
      start_date: null,
      target_date: "2026-02-03",
      agent: null,
      device_id: COMPUTER,
      sort: 1e6,
    },
  ],
  ["projects", { codex_env: " web ", color: "#12" }, { codex_env: "web", color: null, device_id: null }],
  [
    "tasks",
    {},
    {
      key: "",
      title: "Untitled",
      description: "",
      status: "todo",
      priority: 0,
      estimate_min: 60,
      labels: [],
      done_when: [],
      created_at: NOW,
      device_id: null,
    },
  ],
  [
    "tasks",
    {
      key: "wrk-7",
      title: "x".repeat(600),
      description: " two \n",
      priority: 9.4,
      estimate_min: null,
      status: "open",
    },
    {
      key: "WRK-7",
      title: "x".repeat(500),
      description: " two \n",
      priority: 4,
      estimate_min: 0,
      status: "todo",
    },
  ],
  [
    "tasks",
    { key: "WRK-07", due_date: "2026-02-03T10:00", reminder: AT },
    { key: "", due_date: "2026-02-03T10:00", reminder: AT },
  ],
  ["tasks", { planned_date: "2026-02-03", planned_time: "24:00" }, { planned_time: null }],
  ["tasks", { planned_time: "23:00" }, { planned_date: null, planned_time: null }],
  [
    "tasks",
    { labels: '[1, "home"', repeat: "year", run_in: "web" },
    { labels: [], repeat: null, run_in: null },
  ],
  [
    "tasks",
    { labels: JSON.stringify([1, "a".repeat(200), ...Array(30).fill("b".repeat(99))]) },
    { labels: ["a".repeat(100), ...Array(19).fill("b".repeat(99))] },
  ],
  [
    "tasks",
    { model_settings: '{"agent":"claude","model":"opus"}' },
    { model_settings: { agent: "claude", model: "opus", effort: null, speed: null }, device_id: COMPUTER },
  ],
  ["subtasks", { title: " Call ", done: "1" }, { title: "Call", done: true }],
  ["subtasks", { title: " " }, null],
  ["events", { start_at: "2026-02-03T10:00", end_at: "2026-02-03T11:00:00" }, null],
  [
    "events",
    {
      title: "",
      start_at: "2026-02-03T10:00",
      end_at: "2026-02-03T11:00",
      recurrence: "daily",
      done_on: '["2026-02-03"]',
    },
    { title: "Event", recurrence: null, done_on: ["2026-02-03"] },
  ],
  ["sessions", { agent: "human" }, null],
  [
    "sessions",
    {
      agent: "codex",
      url: "https://x.test/a b",
      status: "lost",
      note: null,
      finished_at: AT,
      cli_session_id: "1",
    },
    {
      device_id: COMPUTER,
      surface: "terminal",
      url: null,
      status: "closed",
      note: null,
      started_at: NOW,
      finished_at: AT,
      cli_session_id: null,
    },
  ],
  ["session_events", { at: AT, kind: "picked_up", text: null }, { text: "" }],
  ["session_events", { at: AT, kind: "Picked up" }, null],
  [
    "reports",
    {
      outcome: "fine",
      summary: "",
      criteria: '[{"text":"Works","verdict":"maybe"},{"note":"?"}]',
      links: '[{"url":"HTTPS://a.test"},{"url":"file:///etc"}]',
      follow_ups: '["WRK-1","wrk-2"]',
      changes: " ",
      changes_at: AT,
    },
    {
      outcome: "done",
      summary: "Handed back",
      criteria: [{ text: "Works", verdict: null, note: "" }],
      links: [{ label: "", url: "HTTPS://a.test" }],
      follow_ups: ["WRK-1"],
      changes: null,
      changes_at: null,
    },
  ],
  [
    "attachments",
    { ...IMAGE, bytes: 20_971_520, width: 0.4, height: 7.6 },
    { bytes: 20_971_520, width: null, height: 8 },
  ],
  ["attachments", { ...IMAGE, bytes: 20_971_521 }, null],
  ["attachments", { ...IMAGE, file: "../0123456789abcdef.png" }, null],
];

test("an account gets only values that fit", () => {
  for (const [table, row, expected] of CASES) {
    const [made = null] = imported(table, [row]);
    if (expected) expect(made, JSON.stringify(row)).toMatchObject(expected);
    else expect(made, JSON.stringify(row)).toBeNull();
  }
});

test("of two equal keys the first stays, and the second area derives one that none before it has", () => {
  const keysOf = (table: PlanTable, rows: Columns[]) => imported(table, rows).map(({ key }) => key);
  const areas = [
    { name: "Work", key: "WRK" },
    { name: "Work too", key: "wrk" },
    { name: "Work, third", key: "WR2" },
  ];
  expect(keysOf("areas", areas)).toEqual(["WRK", "WR2", "WR3"]);
  expect(keysOf("tasks", [{ key: "WRK-1" }, { key: "wrk-1" }, { key: "WRK-2" }])).toEqual([
    "WRK-1",
    "",
    "WRK-2",
  ]);
});

test("no field of a record is lost on the way", () => {
  const time = "2026-02-03T10:00";
  const row = {
    ...IMAGE,
    title: "Title",
    start_at: time,
    end_at: time,
    agent: "codex",
    at: AT,
    kind: "done",
  };
  const tables = [AREAS, PROJECTS, EVENTS, TASKS, SUBTASKS, SESSIONS, SESSION_EVENTS, REPORTS, ATTACHMENTS];
  for (const { name, columns } of tables) {
    const [made] = imported(name as PlanTable, [row]);
    expect(Object.keys(made!), name).toEqual(expect.arrayContaining(Object.values(columns)));
  }
});
