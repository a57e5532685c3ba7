import { z } from "zod";
import { SURFACES } from "../../domain/agents.ts";
import { dateOnly, toDateStr } from "../../domain/dates.ts";
import type { Task } from "../../domain/types.ts";
import { changeTasks } from "../../sessions/lifecycle.ts";
import type { TaskPatch } from "../../store/contract.ts";
import { store } from "../../store/facade.ts";
import { sessionCaller } from "../caller.ts";
import {
  areaField,
  dateTimeField,
  descriptionField,
  doneWhenField,
  estimateField,
  LONGEST_DESCRIPTION,
  MOST_NAMES,
  nameField,
  namesField,
  needsField,
  plannedField,
  priorityField,
  priorityNumber,
  projectField,
  repeatField,
  STORED_STATUS,
  statusField,
  taskAgentField,
  taskKeyField,
  textsField,
} from "../fields.ts";
import { checkFolder, moveTarget, resolveProject, taskByKey, tasksByKeys } from "../lookups.ts";
import { cleanLabels, clearable, findSubtasks, plannedParts, readDate, shiftDate } from "../readers.ts";
import { refuse } from "../refusal.ts";
import { defineTool } from "../registry.ts";
import { noteDoneWhen, workSession } from "../session-work.ts";
import { countOf, dayText, joined, placeNames, taskLine, taskLines } from "../texts.ts";

const CHANGES = {
  title: nameField.optional(),
  description: descriptionField.describe("Replaces the description (Markdown)").optional(),
  append_to_description: descriptionField
    .describe("Adds a paragraph at the end of the description")
    .optional(),
  done_when: doneWhenField.describe("Replaces the Done when list; [] clears it").optional(),
  needs: needsField
    .describe("Replaces what its agent needs from the computer its session runs on; [] clears it")
    .optional(),
  status: statusField.optional(),
  priority: priorityField.optional(),
  due: dateTimeField.nullable().optional(),
  planned: plannedField.nullable().optional(),
  related_project: projectField
    .nullable()
    .describe("A project it's about without being part of it (it stays in its area), or null to clear")
    .optional(),
  repeat: repeatField
    .nullable()
    .describe("How it comes back once done, or null to stop it repeating")
    .optional(),
  estimate_minutes: estimateField.optional(),
  labels: namesField.describe("Replaces all labels").optional(),
  add_labels: namesField.optional(),
  remove_labels: textsField.optional(),
  project: projectField
    .nullable()
    .describe("Move to this project (and its area), or null to take it out of its project")
    .optional(),
  area: areaField
    .nullable()
    .describe('Move to this area without a project, or null / "inbox" for the Inbox')
    .optional(),
  agent: taskAgentField
    .nullable()
    .describe("human makes it the user's own: it never gets an agent session")
    .optional(),
  runs_in: z
    .enum(SURFACES)
    .nullable()
    .describe(
      "Where its agent sessions run: a terminal or the agent's desktop app on the user's computer, or the agent's cloud. null: a terminal when the agent's CLI is installed, else its desktop app",
    )
    .optional(),
  folder: z
    .string()
    .nullable()
    .describe(
      "Absolute folder its sessions work in, when it isn't the project's; null for the project's folder",
    )
    .optional(),
  add_subtasks: namesField.optional(),
  complete_subtasks: textsField.describe("Sub-task numbers or titles to tick off").optional(),
  reopen_subtasks: textsField.optional(),
  remove_subtasks: textsField.optional(),
};

type Changes = z.output<z.ZodObject<typeof CHANGES>>;

export const updateTask = defineTool({
  name: "update_task",
  title: "Update task",
  description:
    "Change anything about a task: title, description (replace or append), Done when, status, priority, dates, estimate, labels, project or area, agent, where its agent sessions run, their folder and what they need from the computer, and sub-tasks (by number from get_task, or title). Pass null to clear a date, project, area, agent, runs_in or folder.",
  kind: "write",
  input: { task: taskKeyField, ...CHANGES },
  async handler({ task: key, ...change }) {
    const now = new Date();
    const task = await taskByKey(key);
    refuseToSession(task, change);
    if (change.title !== undefined && !change.title.trim()) refuse("The title can't be empty.");
    const folder = clearable(change.folder, (text) => text.trim());
    checkFolder(folder);
    const [completed, reopened, removed] = [
      findSubtasks(task, change.complete_subtasks ?? []),
      findSubtasks(task, change.reopen_subtasks ?? []),
      findSubtasks(task, change.remove_subtasks ?? []),
    ];
    const place = (await moveTarget(change.project, change.area))(task);
    const related = change.related_project;

    const patch: TaskPatch = {
      ...place,
      ...planning(task, change, now),
      title: change.title?.trim(),
      doneWhen: change.done_when,
      needs: change.needs,
      relatedProjectId: typeof related === "string" ? (await resolveProject(related)).id : related,
      repeat: change.repeat,
      estimateMin: change.estimate_minutes,
      agent: change.agent,
      runIn: change.runs_in,
      folder,
    };
    const added = (change.add_subtasks ?? []).filter((title) => title.trim());
    if (added.length > 0 && task.subtasks.length - removed.length + added.length > MOST_NAMES) {
      refuse(`A task takes at most ${MOST_NAMES} sub-tasks. Create tasks for the rest.`);
    }
    const texts = (now: Task) => ({
      description: newDescription(now, change),
      labels: newLabels(now, change),
    });
    const [next] = await changeTasks(new Map([[task.id, (now) => ({ ...patch, ...texts(now) })]]), [
      ...completed.map(({ id }) => ["setSubtaskDone", id, true] as const),
      ...reopened.map(({ id }) => ["setSubtaskDone", id, false] as const),
      ...removed.map(({ id }) => ["deleteSubtask", id] as const),
      ...added.map((title) => ["addSubtask", task.id, title] as const),
    ]);

    const updated = (await store.getTask(task.id)) ?? task;
    if (change.done_when) noteDoneWhen(updated, await workSession(updated));
    const ticked = updated.subtasks.filter(({ done }) => done).length;
    const line = joined([
      taskLine(updated, await placeNames()),
      change.done_when && countOf(updated.doneWhen.length, "Done when item"),
      updated.subtasks.length > 0 && `${ticked}/${updated.subtasks.length} sub-tasks done`,
    ]);
    return [`Updated ${line}.`, ...(next ? [nextLine(next)] : [])].join("\n");
  },
});

/** The agent of a session may only write down what its own task is about. */
function refuseToSession(task: Task, change: Changes): void {
  const caller = sessionCaller();
  if (!caller) return;
  if (caller.taskId !== task.id) {
    refuse(
      `This session can only change its own task, not ${task.key}. Create a new task for follow-up work instead.`,
    );
  }
  const isGiven = (...fields: (keyof Changes)[]) => fields.some((field) => change[field] !== undefined);
  if (isGiven("status", "agent", "project", "area")) {
    refuse(
      "A session can't change its task's status, agent, project or area. Call finish_task when the work is ready to check.",
    );
  }
  if (isGiven("runs_in", "folder", "needs")) {
    refuse("A session can't change where or in which folder its task's sessions run, or what they need.");
  }
}

/** What one task and several are given alike. */
function planning(
  { dueDate, plannedDate }: Task,
  change: Pick<Changes, "status" | "priority" | "due" | "planned">,
  now: Date,
) {
  // A time alone is on the task's own day, unless that is over.
  const ahead = (day: string | null) => (day && dateOnly(day) >= toDateStr(now) ? day : null);
  const planned = clearable(change.planned, (text) => plannedParts(text, now, ahead(plannedDate)));
  return {
    status: change.status && STORED_STATUS[change.status],
    priority: change.priority && priorityNumber(change.priority),
    dueDate: clearable(change.due, (text) => readDate(text, now, "optional", ahead(dueDate))),
    ...(planned === null ? { plannedDate: null, plannedTime: null } : planned),
  };
}

function newDescription(task: Task, { description, append_to_description: addition }: Changes) {
  if (!addition?.trim()) return description;
  const start = (description ?? task.description).trimEnd();
  const text = start ? `${start}\n\n${addition.trim()}` : addition.trim();
  if (text.length > LONGEST_DESCRIPTION) {
    refuse(
      "The description has no room for that. Replace it with a shorter one, or put this into a new task or your report.",
    );
  }
  return text;
}

function newLabels(
  task: Task,
  {
    labels,
    add_labels: added,
    remove_labels: removed,
  }: Pick<Changes, "labels" | "add_labels" | "remove_labels">,
): string[] | undefined {
  if (!labels && !added && !removed) return undefined;
  const gone = cleanLabels(removed ?? []);
  const all = cleanLabels([...(labels ?? task.labels), ...(added ?? [])]);
  const kept = all.filter((label) => !gone.includes(label));
  if (kept.length > Math.max(MOST_NAMES, task.labels.length)) {
    refuse(`A task takes at most ${MOST_NAMES} labels.`);
  }
  return kept;
}

function nextLine({ key, plannedDate, dueDate }: Task): string {
  return `It repeats: ${key} is the next one, planned ${dayText(plannedDate ?? dueDate ?? "")}.`;
}

export const bulkUpdateTasks = defineTool({
  name: "bulk_update_tasks",
  title: "Update several tasks",
  description:
    "Apply the same change to several tasks: status, priority, due or planned date, move by a number of days, project or area, labels. Good for rescheduling and triage.",
  kind: "write",
  input: {
    tasks: z.array(taskKeyField).min(1).max(100),
    status: statusField.optional(),
    priority: priorityField.optional(),
    due: dateTimeField.nullable().optional(),
    planned: plannedField.nullable().optional(),
    shift_days: z
      .int()
      .min(-365)
      .max(365)
      .describe("Move due and planned dates by this many days (times are kept)")
      .optional(),
    project: projectField.nullable().optional(),
    area: areaField.nullable().optional(),
    add_labels: namesField.optional(),
    remove_labels: textsField.optional(),
  },
  async handler({ tasks: keys, shift_days: days, ...change }) {
    const now = new Date();
    const tasks = await tasksByKeys(keys);
    if (days && (change.due !== undefined || change.planned !== undefined)) {
      refuse("Use either shift_days or due/planned, not both.");
    }
    const placeOf = await moveTarget(change.project, change.area);
    const changeOf = (task: Task): TaskPatch => ({
      ...planning(task, change, now),
      ...placeOf(task),
      ...(days && shifted(task, days)),
      labels: newLabels(task, change),
    });
    await changeTasks(new Map(tasks.map(({ id }) => [id, changeOf])));
    const [names, updated] = await Promise.all([placeNames(), tasksByKeys(keys)]);
    return [`Updated ${tasks.length} tasks:`, ...taskLines(updated, names)].join("\n");
  },
});

const shifted = ({ dueDate, plannedDate }: Task, days: number) => ({
  dueDate: dueDate === null ? undefined : shiftDate(dueDate, days),
  plannedDate: plannedDate === null ? undefined : shiftDate(plannedDate, days),
});
