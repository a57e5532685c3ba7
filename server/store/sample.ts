/* not translated */

import type { EventKind } from "../domain/types.ts";

/** The plan that a new user finds. Days count from today, so there is always something due. */

type SampleProject = {
  /**
   * Tasks refer to it in `project`, and other projects in `after`.
   */
  id: string;
  /**
   * The id of an area in `samplePlan`, such as "dev", not its key "DEV". The type is a plain
   * string, so a wrong one isn't noticed here.
   */
  area: string;
  name: string;
  /**
   * Days from today: -3 is three days ago.
   */
  start: number;
  /**
   * Counted from today as well, not from `start`: -3 and 22 make a project of 25 days.
   */
  target: number;
  /**
   * Left out, the project has no agent and the row holds null.
   */
  agent?: "claude" | "codex";
  /**
   * The id of the project that this one follows; it is stored as `after_project_id`.
   */
  after?: string;
};

/**
 * The order of the list becomes the order of the projects. "recipes" follows "ombrisk", so its
 * start on day 25 lies behind the other's target on day 22. Whoever moves one of them has to keep
 * that in step by hand.
 */
export const PROJECTS: SampleProject[] = [
  { id: "ombrisk", area: "dev", name: "Ombrisk app", start: -3, target: 22, agent: "claude" },
  {
    id: "recipes",
    area: "dev",
    name: "Recipe box",
    start: 25,
    target: 50,
    agent: "codex",
    after: "ombrisk",
  },
  { id: "portfolio", area: "dev", name: "Portfolio site", start: 4, target: 43, agent: "codex" },
  { id: "q4", area: "work", name: "Q4 planning", start: -10, target: 7 },
  { id: "move", area: "personal", name: "Apartment move", start: -3, target: 21 },
  { id: "marathon", area: "health", name: "Half marathon", start: -40, target: 45 },
  { id: "spanish", area: "learning", name: "Spanish B1", start: -30, target: 79 },
];

/**
 * Just the title is required. `samplePlan` fills in the rest, so an entry needs to name only what
 * differs from those defaults.
 */
type SampleTask = {
  /**
   * The id of an entry in `PROJECTS`. A task without one belongs to its area alone.
   */
  project?: string;
  title: string;
  /**
   * Stored as the description, which is empty if this is left out.
   */
  text?: string;
  status?: "backlog" | "progress" | "review" | "done";
  /**
   * Stored as 0 when left out.
   */
  priority?: number;
  /**
   * Days from today, where 0 is today and -1 yesterday. Leaving it out means no due date, which is
   * not the same as 0.
   */
  due?: number;
  /** The time on the due day. */
  at?: string;
  /**
   * The day on which the work is planned, counted like `due` and independent of it: "PER-39" is
   * planned for today and due in four days.
   */
  planned?: number;
  /**
   * The estimate; without it a task counts as 60 minutes.
   */
  minutes?: number;
  /**
   * A single label, which `samplePlan` wraps in a list.
   */
  label?: string;
  /**
   * Not taken from the project here: a task of an agent's project has to name the agent itself, as
   * "DEV-24" does with another one than its project.
   */
  agent?: "claude" | "codex";
  /**
   * The place among the tasks, 0 if left out. The tasks of the two projects that use it count from
   * 1 in each project.
   */
  sort?: number;
  /**
   * Stored as an empty list when left out.
   */
  doneWhen?: string[];
  /**
   * The order in the list is kept as their order in the task. Just "done" is stored as true.
   */
  subtasks?: [title: string, state: "done" | "open"][];
};

/**
 * Shared by the task "DEV-21" and the report of its session, so that the criteria in the report
 * match the task's list word for word. The report picks them by position: reordering them would
 * put the verdicts on the wrong lines.
 */
const MCP_DONE_WHEN = [
  "The endpoint lists every tool",
  "A call without the token is refused",
  "An agent can add a task",
];

/**
 * The keys carry meaning: the part before the hyphen must be the key of an area, and `EDGES` and
 * `SESSIONS` find tasks by the whole key. The order counts too, since ids are given out along it:
 * "DEV-21" is the twentieth entry and gets id 20. Entries are best added at the end if the other
 * ids should stay as they are.
 */
export const TASKS: Record<string, SampleTask> = {
  "WRK-27": {
    project: "q4",
    title: "Review the draft of the Q4 budget",
    text: "Compare it with last year's spending and mark what needs a second look.",
    status: "progress",
    priority: 3,
    due: -1,
    planned: -2,
    minutes: 90,
    label: "finance",
    subtasks: [
      ["Check the travel costs", "done"],
      ["List the open questions", "open"],
    ],
  },
  "WRK-31": {
    project: "q4",
    title: "Finish the slides for the planning meeting",
    text: "Ten slides at most, with all numbers on one page.",
    status: "progress",
    priority: 1,
    due: 0,
    at: "17:00",
    planned: 0,
    minutes: 180,
    label: "presentation",
    subtasks: [
      ["Collect the numbers from finance", "done"],
      ["Outline the story", "done"],
      ["Draft the budget page", "open"],
      ["Rehearse once with a timer", "open"],
    ],
  },
  "WRK-33": {
    title: "Reply to the feedback on the design",
    text: "Say which points come into this version and which have to wait.",
    planned: 0,
    minutes: 30,
    label: "email",
  },
  "WRK-34": {
    title: "Send last month's invoice",
    priority: 2,
    due: 1,
    at: "10:00",
    planned: 1,
    minutes: 30,
    label: "finance",
  },
  "WRK-36": { project: "q4", title: "Send the Q4 plan to the team", priority: 2, due: 7, minutes: 120 },
  "PER-39": {
    title: "Call the insurer about the claim",
    text: "Have the claim number and the photos of the bumper at hand.",
    priority: 3,
    due: 4,
    planned: 0,
    minutes: 30,
    label: "car",
  },
  "PER-41": {
    title: "Pay the electricity bill",
    text: "The reminder came by post; the account number is on its second page.",
    priority: 2,
    due: -2,
    planned: -2,
    minutes: 15,
    label: "bills",
  },
  "PER-42": { title: "Renew the car insurance", priority: 2, due: 6, minutes: 30, label: "car" },
  "PER-44": {
    project: "move",
    title: "Book movers",
    text: "Ask for a fixed price that includes carrying everything up three floors.",
    priority: 2,
    due: 0,
    label: "move",
    subtasks: [
      ["Compare three offers", "open"],
      ["Reserve parking for the van", "open"],
    ],
  },
  "PER-45": { project: "move", title: "Buy boxes and tape", priority: 4, planned: 2 },
  "PER-47": { project: "move", title: "Pack the living room", priority: 3, planned: 9, minutes: 120 },
  "PER-48": { title: "Give the winter clothes away", status: "backlog" },
  "PER-50": { title: "Fix the kitchen drawer", status: "backlog", priority: 4, minutes: 30 },
  "HLT-9": { title: "Pick up the prescription", status: "done", priority: 3, due: 0, label: "errand" },
  "HLT-11": {
    project: "marathon",
    title: "Compare running shoes",
    status: "backlog",
    priority: 4,
    minutes: 45,
  },
  "LRN-12": {
    project: "spanish",
    title: "Exercises of unit 7",
    text: "Past tenses: the odd-numbered exercises are enough.",
    priority: 4,
    due: 0,
  },
  "LRN-14": { project: "spanish", title: "Read chapter 4 of the grammar", priority: 4, minutes: 120 },
  "DEV-18": {
    project: "ombrisk",
    title: "Set up the project",
    status: "done",
    priority: 2,
    agent: "claude",
    sort: 1,
  },
  "DEV-19": {
    project: "ombrisk",
    title: "List and detail views",
    status: "done",
    priority: 2,
    agent: "claude",
    sort: 2,
  },
  "DEV-21": {
    project: "ombrisk",
    title: "Serve the planner's tools over MCP",
    text: "Agents read and change the plan through one endpoint on this computer.",
    status: "review",
    priority: 2,
    due: 0,
    label: "mcp",
    agent: "claude",
    sort: 3,
    doneWhen: MCP_DONE_WHEN,
  },
  "DEV-22": {
    project: "ombrisk",
    title: "Start agent sessions from a task",
    text: "One click opens a terminal in the project's folder, with the agent already at work on the task.",
    priority: 2,
    agent: "claude",
    sort: 4,
    doneWhen: [
      "Starting a session opens a terminal in the project's folder",
      "The task shows that its session is running",
      "The report has a screenshot of both",
    ],
  },
  "DEV-23": {
    project: "ombrisk",
    title: "Follow sessions over MCP",
    priority: 3,
    agent: "claude",
    sort: 5,
  },
  "DEV-24": {
    project: "ombrisk",
    title: "Plan time blocks automatically",
    priority: 3,
    agent: "codex",
    sort: 6,
  },
  "DEV-25": {
    project: "ombrisk",
    title: "Build the desktop app",
    priority: 3,
    agent: "claude",
    sort: 7,
  },
  "DEV-26": {
    project: "ombrisk",
    title: "Draw the settings screen",
    status: "backlog",
    priority: 4,
    agent: "claude",
    sort: 8,
  },
  "DEV-40": {
    project: "portfolio",
    title: "Redesign the navigation",
    status: "done",
    priority: 3,
    agent: "codex",
    sort: 1,
  },
  "DEV-41": { project: "portfolio", title: "Lay out the case study", priority: 3, agent: "codex", sort: 2 },
  "DEV-42": { project: "portfolio", title: "Build the contact form", priority: 4, agent: "codex", sort: 3 },
};

/** The first task must be finished before the second. */
export const EDGES = [
  ["DEV-18", "DEV-19"],
  ["DEV-19", "DEV-21"],
  ["DEV-21", "DEV-22"],
  ["DEV-21", "DEV-24"],
  ["DEV-22", "DEV-23"],
  ["DEV-23", "DEV-25"],
  ["DEV-24", "DEV-25"],
] as const;

/**
 * Times of day such as "07:30", which are put behind a date and a "T". Both belong to the same
 * date, so an event can't run past midnight.
 */
export type Hours = [start: string, end: string];

/** Weekdays count from Monday. */
export const WEEKLY: { title: string; area: string; weekday: number; hours: Hours }[] = [
  { title: "Gym", area: "health", weekday: 0, hours: ["07:30", "08:30"] },
  { title: "Gym", area: "health", weekday: 3, hours: ["07:30", "08:30"] },
  { title: "Spanish class", area: "learning", weekday: 2, hours: ["19:00", "20:30"] },
  { title: "Climbing with a friend", area: "health", weekday: 4, hours: ["18:00", "20:00"] },
  { title: "Long run", area: "health", weekday: 5, hours: ["08:00", "09:30"] },
];

/**
 * `on` counts days from today, unlike `weekday` above, which counts from this week's Monday. These
 * events don't repeat.
 */
export const ONE_OFF: { title: string; area: string; on: number; hours: Hours }[] = [
  { title: "Lunch with a friend", area: "personal", on: 0, hours: ["12:30", "13:30"] },
  { title: "Planning review", area: "work", on: 0, hours: ["17:30", "18:30"] },
  { title: "Dentist", area: "health", on: 8, hours: ["09:00", "10:00"] },
];

/** Times are minutes ago. */
export type SampleSession = {
  /**
   * A key of `TASKS`. In lower case it also names the session's branch.
   */
  task: string;
  /**
   * The larger number is the earlier moment: started 50 and finished 12 minutes ago makes a
   * session of 38 minutes.
   */
  started: number;
  /**
   * Must be no larger than `started`. The report, if there is one, gets this time too.
   */
  finished: number;
  /**
   * Left out while the session hasn't been closed; its status is then "finished" instead of
   * "done".
   */
  ended?: number;
  /**
   * Shown as the session's note and used again as the summary of its report.
   */
  note: string;
  /**
   * Also minutes ago, so they fall from the first event to the last: 50, 49, 12 for "DEV-21".
   */
  events?: [minutes: number, kind: EventKind, text: string][];
  /**
   * It has no summary and no time of its own, because `samplePlan` takes both from the session.
   */
  report?: {
    /**
     * One text with line breaks; the sample joins a list of lines that begin with a hyphen.
     */
    details: string;
    /**
     * `text` repeats a line of the task's `doneWhen`. `note` can be empty, but it can't be left
     * out.
     */
    criteria: { text: string; verdict: string; note: string }[];
    verify: string[];
    questions: string[];
  };
};

/**
 * Used for the session's note and for its last event, so that both say the same.
 */
const MCP_NOTE = "The MCP endpoint is there and its tests pass.";

/**
 * The sessions agree with the tasks: "DEV-18" and "DEV-19" are done and their sessions have ended,
 * while "DEV-21" is in review and its session is still open. A change of a task's status has to be
 * repeated here.
 */
export const SESSIONS: SampleSession[] = [
  {
    task: "DEV-18",
    started: 4320,
    finished: 4260,
    ended: 4200,
    note: "The scaffold is ready: it builds, and an empty page opens.",
  },
  {
    task: "DEV-19",
    started: 240,
    finished: 190,
    ended: 180,
    note: "The list and the detail view both work, by keyboard too.",
  },
  {
    task: "DEV-21",
    started: 50,
    finished: 12,
    note: MCP_NOTE,
    events: [
      [50, "started", "Started in a new terminal"],
      [49, "picked_up", "Claude Code read the task over MCP"],
      [12, "finished", MCP_NOTE],
    ],
    report: {
      details: [
        "- The endpoint is `server/mcp/endpoint.ts`; it checks the token before anything else.",
        "- Each tool has a file of its own in `server/mcp/tools`.",
        "- The tests talk to it the way an agent does.",
      ].join("\n"),
      criteria: [
        { text: MCP_DONE_WHEN[0]!, verdict: "met", note: "Checked with two agents." },
        { text: MCP_DONE_WHEN[1]!, verdict: "met", note: "" },
        { text: MCP_DONE_WHEN[2]!, verdict: "partly", note: "It works, but the new task loses its labels." },
      ],
      verify: [
        "Start the app and connect an agent to it",
        "Ask the agent for the tasks due today",
        "Let it add a task and look for it in the inbox",
      ],
      questions: ["Should a label that doesn't exist yet be created, or refused?"],
    },
  },
];

/**
 * `samplePreferences` reads the entries by position. A topic may occur more than once, with one
 * text for each entry, and `source` says whether the text came from "you" or from an "agent".
 */
export const PREFERENCES: [topic: string, source: string, text: string][] = [
  ["Time and schedule", "you", "Deep work belongs in the morning, calls in the afternoon."],
  ["Time and schedule", "agent", "Keep one afternoon a week free of new work."],
  ["Dates and deadlines", "you", "Plan work two days before its deadline."],
  ["Writing tasks", "agent", "Start titles with a verb and give agent tasks done-when items."],
  [
    "Agents and sessions",
    "you",
    "Claude Code takes features and refactoring, Codex takes layout and small fixes.",
  ],
];
