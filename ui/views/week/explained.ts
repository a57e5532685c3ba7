import { addDaysStr, dateOnly, fmtTime, parseLocal } from "../../../server/domain/dates.ts";
import { lengthOf, type TimeBlock } from "../../../server/domain/planner.ts";
import type { Translator } from "../../../server/domain/translate.ts";
import type { Area, Task } from "../../../server/domain/types.ts";
import type { WeekPlan } from "../../../server/domain/week.ts";
import { areaColor, isOverdue } from "../task-look.ts";

/* What the planner did, in words and figures. */

export const WEEKDAYS = ["Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"] as const;

/** How many tasks the plan holds, in how many blocks. */
export function planSummary({ blocks, unplaced, at }: WeekPlan, t: Translator): string {
  if (blocks.length + unplaced.length === 0) return t("Planned at {0} · nothing to place this week", [at]);
  const tasks = new Set(blocks.map(({ taskId }) => taskId)).size;
  const plural = (count: number) => (count === 1 ? "" : t("s"));
  return t("Planned at {0} · {1} task{2} in {3} block{4}", [
    at,
    tasks,
    plural(tasks),
    blocks.length,
    plural(blocks.length),
  ]);
}

export type Insight = { tone: "accent" | "danger" | "dim"; text: string };

const MOST_INSIGHTS = 4;

/** Why blocks stand where one wouldn't expect them. */
export function insightsOf(
  blocks: readonly TimeBlock[],
  tasks: readonly Task[],
  now: string,
  t: Translator,
): Insight[] {
  const dues = new Map(tasks.map(({ id, dueDate }) => [id, dueDate]));
  const counts = new Map<string, number>();
  const insights: Insight[] = [];
  for (const block of blocks) {
    const { key, taskId, kind } = block;
    const when = momentOf(block.start, now, t);
    if (kind === "check") {
      const text = t("{0} finished, so {1} min to check it was added {2}", [key, lengthOf(block), when]);
      insights.push({ tone: "accent", text });
    }
    const due = dues.get(taskId);
    if (!counts.has(key) && due && isOverdue(due, now)) {
      insights.push({ tone: "danger", text: t("{0} is overdue, planned {1}", [key, when]) });
    }
    counts.set(key, (counts.get(key) ?? 0) + 1);
  }
  for (const [key, count] of counts) {
    if (count > 1) insights.push({ tone: "dim", text: t("Split {0} into {1} blocks", [key, count]) });
  }
  return insights.slice(0, MOST_INSIGHTS);
}

function momentOf(start: string, now: string, t: Translator): string {
  const day = dateOnly(start);
  let name = t("on {0}", [t.date(parseLocal(day), "EEE")]);
  if (day === dateOnly(now)) name = t("today");
  if (day === addDaysStr(now, 1)) name = t("tomorrow");
  return t("{0} at {1}", [name, fmtTime(start)]);
}

export type AreaShare = { id: string | null; name: string; color: string; minutes: number };

/** The planned minutes of each area, the most first. */
export function areaShares(blocks: readonly TimeBlock[], areas: readonly Area[], t: Translator): AreaShare[] {
  const minutes = new Map<string | null, number>();
  for (const block of blocks) minutes.set(block.areaId, (minutes.get(block.areaId) ?? 0) + lengthOf(block));
  return [...minutes]
    .map(([id, minutes]) => ({
      id,
      name: areas.find((area) => area.id === id)?.name ?? t("No area"),
      color: areaColor(areas, id),
      minutes,
    }))
    .sort((one, other) => other.minutes - one.minutes);
}

/** Mon to Fri, or Mon, Wed for days that don't follow each other. */
export function workDaysInWords(workDays: readonly number[], t: Translator): string {
  const days = workDays.toSorted((one, other) => one - other);
  const names = days.map((day) => t(WEEKDAYS[day - 1]!));
  if (names.length === 0) return t("on no days");
  const inARow = days.at(-1)! - days[0]! === days.length - 1;
  return days.length > 2 && inARow ? t("{0} to {1}", [names[0]!, names.at(-1)!]) : names.join(", ");
}
