import { AGENT_LABEL } from "../domain/agents.ts";
import type { ProjectCounts } from "../domain/counts.ts";
import { dateOnly, parseLocal, timeOf } from "../domain/dates.ts";
import { PALETTE } from "../domain/palette.ts";
import { topicOrder } from "../domain/preferences.ts";
import { REPEAT_LABEL } from "../domain/repeat.ts";
import { PRIORITY_LABEL, STATUS_LABEL } from "../domain/tasks.ts";
import { formatDate } from "../domain/translate.ts";
import type {
  Area,
  CalendarEvent,
  Doer,
  EventOccurrence,
  Preference,
  Project,
  Task,
} from "../domain/types.ts";
import { store } from "../store/facade.ts";

// The planner's records as lines for agents, in English whatever the user's language.

const weekday = (date: string) => formatDate(parseLocal(date), "EEE");

/** 2026-03-05 14:30 (Thu) */
export const dayText = (date: string) => `${date.slice(0, 16).replace("T", " ")} (${weekday(date)})`;

/** Thu 2026-03-05 */
export const weekdayDate = (date: string) => `${weekday(date)} ${dateOnly(date)}`;

export const nowLine = (now: Date) => formatDate(now, "'Now:' EEEE yyyy-MM-dd HH:mm, 'week' I");

export const stampText = (stamp: string) => stamp.replace("T", " ");

export function plannedText({ plannedDate, plannedTime }: Task): string | null {
  return plannedDate && dayText(plannedTime ? `${plannedDate}T${plannedTime}` : plannedDate);
}

export const countOf = (count: number, noun: string) => `${count} ${noun}${count === 1 ? "" : "s"}`;

/** 1h 30m */
export function durationText(minutes: number): string {
  const rest = minutes % 60;
  if (minutes < 60) return `${minutes}m`;
  return `${Math.floor(minutes / 60)}h${rest ? ` ${rest}m` : ""}`;
}

export const colourName = (colour: string) =>
  PALETTE.find(({ value }) => value === colour.toUpperCase())?.name ?? colour;

export const doerName = (doer: Doer) => (doer === "human" ? doer : AGENT_LABEL[doer]);

export const listOrNone = (items: readonly string[]) => items.join(", ") || "none yet";

/** A title may hold line breaks, and would look like two. */
export const onOneLine = (text: string) => text.replace(/(?<!\s)\s*[\r\n\u2028\u2029]\s*/g, " ");

/** A heading with an item a line. */
export const block = (title: string, items: readonly string[], none = "none") =>
  [`${title}:`, ...(items.length > 0 ? items : [none]).map((item) => `- ${onOneLine(item)}`)].join("\n");

/** The parts that there are, on one line. */
export const joined = (parts: readonly (string | number | false | null | undefined)[]) =>
  onOneLine(parts.filter(Boolean).join(" · "));

export type PlaceNames = ReturnType<typeof namesOf>;

export async function placeNames(): Promise<PlaceNames> {
  const [areas, projects] = await Promise.all([store.listAreas(), store.listProjects()]);
  return namesOf(areas, projects);
}

/** Areas and projects by id, and what they are called: one that is gone has only its id left. */
export function namesOf(areaList: readonly Area[], projectList: readonly Project[]) {
  const areas = new Map(areaList.map((area) => [area.id, area]));
  const projects = new Map(projectList.map((project) => [project.id, project]));
  const area = (id: string | null) => (id === null ? "Inbox" : (areas.get(id)?.name ?? id));
  const project = (id: string | null) => (id === null ? null : (projects.get(id)?.name ?? id));
  const place = (task: Task) => project(task.projectId) ?? area(task.areaId);
  return { areas, projects, area, project, place };
}

export function taskLine(task: Task, names: PlaceNames): string {
  const planned = plannedText(task);
  return joined([
    task.key,
    STATUS_LABEL[task.status],
    task.priority !== 0 && PRIORITY_LABEL[task.priority],
    task.title,
    names.place(task),
    task.dueDate && `due ${dayText(task.dueDate)}`,
    planned && `planned ${planned}`,
    task.repeat && REPEAT_LABEL[task.repeat].toLowerCase(),
    task.relatedProjectId && `about ${names.project(task.relatedProjectId)}`,
    task.labels.map((label) => `#${label}`).join(" "),
  ]);
}

export const taskLines = (tasks: readonly Task[], names: PlaceNames) =>
  tasks.map((task) => taskLine(task, names));

export function projectLine(project: Project, names: PlaceNames, counts?: ProjectCounts): string {
  const progress = counts?.tasks
    ? `${counts.open} open of ${counts.tasks} · ${counts.pct}% done`
    : "no tasks";
  return joined([
    `${project.name} (id ${project.id})`,
    names.area(project.areaId),
    counts && progress,
    project.targetDate && `target ${dayText(project.targetDate)}`,
    project.color && `color ${colourName(project.color)}`,
    project.agent && `agent ${doerName(project.agent)}`,
    project.folder && `folder ${project.folder}`,
    project.afterProjectId && `starts after ${names.project(project.afterProjectId)}`,
  ]);
}

export function eventText(event: CalendarEvent, names: PlaceNames): string {
  return joined([
    `Event ${event.id}`,
    event.title,
    `${dayText(dateOnly(event.start))} ${hours(event)}`,
    event.areaId && names.area(event.areaId),
    event.recurrence === "weekly" && `weekly on ${formatDate(parseLocal(event.start), "EEEE")}s`,
  ]);
}

export function agendaEventLine(event: EventOccurrence, names: PlaceNames): string {
  const line = joined([
    `${hours(event)} ${event.title}`,
    event.areaId && names.area(event.areaId),
    event.weekly && "weekly",
  ]);
  return `${line} [event ${event.eventId}]`;
}

/** 09:00–10:00 */
export const hours = ({ start, end }: { start: string; end: string }) => `${timeOf(start)}–${timeOf(end)}`;

export function preferencesText(preferences: readonly Preference[], withIds = true): string {
  const topics = Map.groupBy(preferences, ({ topic }) => topic);
  return [...topics]
    .sort(([one], [other]) => topicOrder(one, other))
    .map(([topic, saved]) => {
      const lines = saved.map(({ id, text }) => (withIds ? `- [${id}] ${text}` : `- ${text}`));
      return [`${topic}:`, ...lines].join("\n");
    })
    .join("\n\n");
}
