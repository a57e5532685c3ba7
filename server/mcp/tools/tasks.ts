import { z } from "zod";
import { isOpenTask } from "../../domain/counts.ts";
import { dateOnly, toDateStr } from "../../domain/dates.ts";
import type { Task } from "../../domain/types.ts";
import { processWide } from "../../process/process-wide.ts";
import { addTasks } from "../../sessions/lifecycle.ts";
import { store } from "../../store/facade.ts";
import { sessionCaller } from "../caller.ts";
import { isOverdue } from "../due.ts";
import {
  areaField,
  dateField,
  nameField,
  priorityField,
  priorityNumber,
  projectField,
  STORED_STATUS,
  type StatusName,
  statusField,
  TASK_FIELDS,
  taskKeyField,
} from "../fields.ts";
import { areaName, isInbox, resolveArea, resolveAreaOrInbox, resolveProject, taskByKey } from "../lookups.ts";
import { readNewTask } from "../new-task.ts";
import { cleanLabels, readDay } from "../readers.ts";
import { refuse } from "../refusal.ts";
import { defineTool } from "../registry.ts";
import { noteDoneWhen } from "../session-work.ts";
import { taskText } from "../task-text.ts";
import { countOf, dayText, joined, placeNames, taskLine, taskLines } from "../texts.ts";

export const listTasks = defineTool({
  name: "list_tasks",
  title: "List tasks",
  description:
    'Find tasks. Without filters it lists every open task. Combine filters to narrow down; dates accept words like "today" or "friday".',
  kind: "read",
  input: {
    project: projectField.optional(),
    area: areaField.describe('Area name, key or id, or "inbox" for tasks without an area').optional(),
    status: z.array(statusField).describe("Only these statuses (overrides include_done)").optional(),
    priority: z.array(priorityField).optional(),
    label: z.string().optional(),
    search: nameField.describe("Words to look for in titles and descriptions").optional(),
    due_from: dateField.optional(),
    due_to: dateField.optional(),
    planned_from: dateField.optional(),
    planned_to: dateField.optional(),
    overdue: z.boolean().describe("Only open tasks past their due date").optional(),
    unscheduled: z.boolean().describe("Only tasks with neither a due date nor a planned day").optional(),
    include_done: z.boolean().describe("Also include done and canceled tasks").optional(),
    limit: z.int().min(1).max(500).describe("Default 100").optional(),
  },
  async handler(input) {
    const now = new Date();
    const today = toDateStr(now);
    const statuses = input.status?.map((name) => STORED_STATUS[name]);
    const priorities = input.priority?.map(priorityNumber);
    const [label] = cleanLabels([input.label ?? ""]);
    const words = input.search?.toLowerCase().split(/\s+/).filter(Boolean) ?? [];
    const filters: ((task: Task) => boolean)[] = [
      (task) => (statuses?.length ? statuses.includes(task.status) : input.include_done || isOpenTask(task)),
      isWithin("due", input.due_from, input.due_to, now),
      isWithin("planned", input.planned_from, input.planned_to, now),
    ];
    if (priorities?.length) filters.push(({ priority }) => priorities.includes(priority));
    if (label) filters.push(({ labels }) => labels.includes(label));
    if (words.length > 0) filters.push((task) => hasWords(task, words));
    if (input.overdue) filters.push((task) => isOverdue(task, today));
    if (input.unscheduled) filters.push(({ dueDate, plannedDate }) => !dueDate && !plannedDate);
    if (input.area !== undefined) filters.push(await isInArea(input.area));
    if (input.project !== undefined) {
      const { id } = await resolveProject(input.project);
      filters.push(({ projectId }) => projectId === id);
    }

    const [names, tasks] = await Promise.all([placeNames(), store.listTasks()]);
    const found = tasks.filter((task) => filters.every((fits) => fits(task)));
    if (found.length === 0) return "No tasks match.";
    const shown = found.slice(0, input.limit ?? 100);
    const more = found.length - shown.length;
    return [
      `${countOf(found.length, "task")}:`,
      ...taskLines(shown, names),
      ...(more > 0 ? [`…and ${more} more. Narrow the filters or raise the limit.`] : []),
    ].join("\n");
  },
});

function isWithin(
  field: "due" | "planned",
  from: string | undefined,
  to: string | undefined,
  now: Date,
): (task: Task) => boolean {
  const [first, last] = [readDay(from, now), readDay(to, now)];
  if (!first && !last) return () => true;
  // From "monday" to "friday" can be the next one and this one.
  if (first && last && last < first) {
    refuse(`${field}_to, ${dayText(last)}, is before ${field}_from, ${dayText(first)}.`);
  }
  return ({ [`${field}Date` as const]: date }) =>
    date !== null && dateOnly(date) >= (first ?? "") && dateOnly(date) <= (last ?? "9999-12-31");
}

async function isInArea(text: string): Promise<(task: Task) => boolean> {
  if (isInbox(text)) return ({ areaId, projectId }) => !areaId && !projectId;
  const { id } = await resolveArea(text);
  const projects = (await store.listProjects()).filter(({ areaId }) => areaId === id);
  const projectIds = new Set<string | null>(projects.map((project) => project.id));
  return ({ areaId, projectId }) => areaId === id || projectIds.has(projectId);
}

function hasWords({ title, description, key }: Task, words: readonly string[]): boolean {
  const texts = [title, description, key].map((text) => text.toLowerCase());
  return words.every((word) => texts.some((text) => text.includes(word)));
}

export const getTask = defineTool({
  name: "get_task",
  title: "Get task",
  description:
    "A task's full details: description, numbered Done when items and sub-tasks, dates, estimate, labels, the tasks it waits for and that wait for it, latest session and the latest report an agent handed back.",
  kind: "read",
  input: { task: taskKeyField },
  async handler({ task: key }) {
    const task = await taskByKey(key);
    noteDoneWhen(task);
    return taskText(task);
  },
});

export const createTask = defineTool({
  name: "create_task",
  title: "Create task",
  description:
    "Add a task with as much detail as you know. Put it in a project, or an area, or leave both out for the Inbox. Returns the new task key.",
  kind: "create",
  input: {
    title: nameField,
    project: projectField.optional(),
    area: areaField.describe("Used when there's no project").optional(),
    ...TASK_FIELDS,
  },
  async handler(input) {
    refuseSessionStatus(input.status);
    const place = await placeOfNew(input);
    const ready = await readNewTask(input, place, new Date());
    countForSession();
    const [task] = (await addTasks([ready])) as [Task];
    const line = joined([
      taskLine(task, await placeNames()),
      task.doneWhen.length > 0 && countOf(task.doneWhen.length, "Done when item"),
      task.subtasks.length > 0 && countOf(task.subtasks.length, "sub-task"),
    ]);
    return `Created ${line}.`;
  },
});

const MOST_OF_SESSION = 100;

/** How many tasks each session's agent has added since the server started. */
const ofSessions = processWide("tasks-of-sessions", () => new Map<string, number>());

/** An agent that runs away would bury the plan. */
function countForSession(): void {
  const caller = sessionCaller();
  if (!caller) return;
  const count = ofSessions.get(caller.sessionId) ?? 0;
  if (count >= MOST_OF_SESSION) {
    refuse(
      `This session already added ${count} tasks. Name the rest in your report when you call finish_task.`,
    );
  }
  ofSessions.set(caller.sessionId, count + 1);
}

function refuseSessionStatus(status: StatusName | undefined): void {
  if (sessionCaller() && status && status !== "todo" && status !== "backlog") {
    refuse("A session can only add open tasks (todo or backlog). The user decides what's done.");
  }
}

export const createTasks = defineTool({
  name: "create_tasks",
  title: "Create several tasks",
  description:
    "Add several tasks at once, e.g. when breaking a project down. They all go to the same project or area; each can have its own details.",
  kind: "create",
  input: {
    project: projectField.optional(),
    area: areaField.optional(),
    tasks: z
      .array(z.strictObject({ title: nameField, ...TASK_FIELDS }))
      .min(1)
      .max(50),
  },
  async handler(input) {
    const now = new Date();
    const place = await placeOfNew(input);
    if (input.tasks.some(({ title }) => !title.trim())) refuse("Every task needs a title.");
    const ready = await Promise.all(input.tasks.map((task) => readNewTask(task, place, now)));
    // An agent that is refused makes all of them again.
    const created = await addTasks(ready);
    const names = await placeNames();
    return [`Created ${created.length} tasks:`, ...taskLines(created, names)].join("\n");
  },
});

async function placeOfNew({ project: text, area }: { project?: string; area?: string }) {
  if (text === undefined) {
    return { projectId: null, areaId: (await resolveAreaOrInbox(area ?? null))?.id ?? null };
  }
  const project = await resolveProject(text);
  if (area !== undefined && (await resolveArea(area)).id !== project.areaId) {
    refuse(`Project ${project.name} is in ${await areaName(project)}, not ${area}. Leave out the area.`);
  }
  return { projectId: project.id, areaId: project.areaId };
}

export const deleteTask = defineTool({
  name: "delete_task",
  title: "Delete task",
  description:
    "Delete a task with its sub-tasks, sessions and dependencies. It can't be undone; status canceled keeps a record instead.",
  kind: "delete",
  input: { task: taskKeyField },
  async handler(input) {
    const task = await taskByKey(input.task);
    await store.deleteTask(task.id);
    return `Deleted ${task.key} · ${task.title}.`;
  },
});
