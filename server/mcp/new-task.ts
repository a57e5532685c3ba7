import type { TaskInput } from "../store/contract.ts";
import { priorityNumber, STORED_STATUS, type TaskFields } from "./fields.ts";
import { resolveProject } from "./lookups.ts";
import { cleanLabels, clearable, plannedParts, readDate } from "./readers.ts";
import { refuse } from "./refusal.ts";

type Place = { projectId: string | null; areaId: string | null };

/** Reads a task that an agent describes. Whatever can't be read is refused here, before anything is stored. */
export async function readNewTask(
  fields: TaskFields & { title: string },
  place: Place,
  now: Date,
): Promise<TaskInput> {
  if (!fields.title.trim()) refuse("A task needs a title.");
  const { status, priority, due, planned, related_project: related } = fields;
  return {
    ...place,
    title: fields.title,
    description: fields.description?.trim(),
    doneWhen: fields.done_when,
    needs: fields.needs,
    status: status && STORED_STATUS[status],
    priority: priority && priorityNumber(priority),
    dueDate: clearable(due, (text) => readDate(text, now)),
    ...clearable(planned, (text) => plannedParts(text, now)),
    estimateMin: fields.estimate_minutes,
    labels: cleanLabels(fields.labels ?? []),
    agent: fields.agent,
    relatedProjectId: related === undefined ? null : (await resolveProject(related)).id,
    repeat: fields.repeat,
    subtasks: fields.subtasks,
  };
}
