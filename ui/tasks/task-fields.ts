import { agentOf } from "../../server/domain/agents.ts";
import { dateOnly, fmtSpan, hhmm, minutesOf, timeOf } from "../../server/domain/dates.ts";
import { blockMinutes } from "../../server/domain/planner.ts";
import { sameText } from "../../server/domain/text.ts";
import type { Criterion, Doer, Project, Task } from "../../server/domain/types.ts";

/* What a choice in the detail panel saves, and what its fields show. */

type Changes = Partial<Task>;

const MIDNIGHT = 24 * 60;
const FINISH_CHOICES = [15, 30, 45, 60, 90, 120, 150, 180, 240, 300, 360, 480];

export const ESTIMATE_CHOICES = [15, 30, 45, 60, 90, 120, 180, 240];

/** Begins the names of the task's typed texts. The next plan may have another task of this number. */
export const textsOf = ({ id, createdAt }: Task) => `${id} ${createdAt}`;

/** A description that starts folded. */
export const isLong = (text: string) => text.length > 700 || text.split("\n").length > 14;

/** When the task's block ends, and how long it is. Null without a time of day to start at. */
export function finishOf(task: Task): { time: string; length: string } | null {
  if (!task.plannedDate || !task.plannedTime) return null;
  const minutes = blockMinutes(task);
  const end = Math.min(MIDNIGHT, minutesOf(task.plannedTime) + minutes);
  return { time: hhmm(end), length: inWords(minutes) };
}

/** The ends to choose from: usual lengths and the task's own, none past midnight. */
export function finishChoices(task: Task): { minutes: number; label: string }[] {
  const start = minutesOf(task.plannedTime ?? "00:00");
  return [...new Set([...FINISH_CHOICES, blockMinutes(task)])]
    .filter((minutes) => start + minutes <= MIDNIGHT)
    .sort((one, other) => one - other)
    .map((minutes) => ({ minutes, label: `${hhmm(start + minutes)}  ·  ${inWords(minutes)}` }));
}

const inWords = (minutes: number) => fmtSpan(minutes * 60_000);

/** When the work starts, as one value. */
export const startOf = ({ plannedDate, plannedTime }: Task) =>
  plannedDate && plannedTime ? `${plannedDate}T${plannedTime}` : plannedDate;

export const withStart = (start: string | null): Changes => ({
  plannedDate: start && dateOnly(start),
  plannedTime: timeOf(start),
});

/** A task leaves a project that lies in another area. */
export const inArea = (areaId: string | null, project: Project | undefined) =>
  project?.areaId === areaId ? { areaId } : { areaId, projectId: null };

export const inProject = (project: Project | undefined) =>
  project ? { projectId: project.id, areaId: project.areaId } : { projectId: null };

export function doneBy(agent: Doer | null, task: Task, project: Project | undefined): Changes {
  const stays = agentOf({ agent }, project?.agent) === agentOf(task, project?.agent);
  return stays ? { agent } : { agent, modelSettings: null };
}

export function withLabel(labels: readonly string[], typed: string): string[] {
  return [...new Set([...labels, typed.trim().toLowerCase()])].filter(Boolean);
}

/**
 * The items with one replaced by what was typed, or taken out when nothing was. What was typed for one that isn't there
 * any more is another one.
 */
export const withItem = (items: readonly string[], item: string, typed: string) =>
  (items.includes(item) ? items : [...items, item]).flatMap((other) =>
    other === item ? typed.trim() || [] : other,
  );

type Followed = { id: number; text: string };

/**
 * The items with a name that each keeps while others come, go or move, and while its own text changes: the one
 * being written stays in its place. Answers the same list when nothing changed.
 */
export function followItems(known: Followed[], items: readonly string[]): Followed[] {
  if (known.length === items.length && known.every(({ text }, index) => text === items[index])) return known;
  let next = Math.max(0, ...known.map(({ id }) => id));
  return items.map((text, index) => {
    const before = known.find((item) => item.text === text);
    const changed = known[index] && !items.includes(known[index].text) ? known[index] : undefined;
    return { id: (before ?? changed)?.id ?? ++next, text };
  });
}

/** What a report says about a Done when item. */
export const answerTo = (item: string, criteria: readonly Criterion[] | undefined) =>
  criteria?.find(({ text }) => sameText(text, item));
