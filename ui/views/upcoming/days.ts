import { addDaysStr, dateOnly, dayDiff, timeOf } from "../../../server/domain/dates.ts";
import type { ProjectTarget } from "../../../server/domain/project-targets.ts";
import { urgencyOf } from "../../../server/domain/tasks.ts";
import type { Translator } from "../../../server/domain/translate.ts";
import type { EventOccurrence, Task } from "../../../server/domain/types.ts";

/** How many days the view looks ahead, from tomorrow on. */
export const DAYS_AHEAD = 14;

export type Filter = "all" | "due";

export type DayGroup = { day: string; targets: ProjectTarget[]; tasks: Task[]; events: EventOccurrence[] };

const dueTime = ({ dueDate }: Task) => timeOf(dueDate) ?? "24:00";
const byDueTime = (one: Task, other: Task) =>
  dueTime(one).localeCompare(dueTime(other)) || urgencyOf(one) - urgencyOf(other);

type Upcoming = { today: string; tasks: Task[]; events: EventOccurrence[]; targets: ProjectTarget[] };

/** What each of the next days brings, first what is due. Days that bring nothing are left out. */
export function dayGroups({ today, tasks, events, targets }: Upcoming, filter: Filter): DayGroup[] {
  const all = filter === "all";
  const due = Map.groupBy(tasks, ({ dueDate }) => dueDate && dateOnly(dueDate));
  const planned = Map.groupBy(all ? tasks : [], ({ plannedDate }) => plannedDate);
  const starting = Map.groupBy(all ? events : [], ({ start }) => dateOnly(start));
  return Array.from({ length: DAYS_AHEAD }, (_, index) => {
    const day = addDaysStr(today, index + 1);
    const dueTasks = (due.get(day) ?? []).toSorted(byDueTime);
    const plannedOnly = (planned.get(day) ?? []).filter((task) => !dueTasks.includes(task));
    return {
      day,
      targets: targets.filter(({ targetDate }) => targetDate === day),
      tasks: [...dueTasks, ...plannedOnly.toSorted((one, other) => urgencyOf(one) - urgencyOf(other))],
      events: starting.get(day) ?? [],
    };
  }).filter((group) => group.targets.length + group.tasks.length + group.events.length > 0);
}

/** The track of the project targets reaches this many days ahead. */
const TRACK_DAYS = 90;

/** Where a day stands on the track, in percent. */
export const placeOnTrack = (daysLeft: number) => Math.min(100, Math.max(0, (daysLeft / TRACK_DAYS) * 100));

/** The months that begin on the track. */
export function monthMarks(today: string): { day: string; left: number }[] {
  const [year, month] = today.split("-").map(Number);
  return [1, 2, 3, 4]
    .map((ahead) => {
      const index = month! - 1 + ahead;
      const first = `${year! + Math.floor(index / 12)}-${String((index % 12) + 1).padStart(2, "0")}-01`;
      return { day: first, left: (dayDiff(today, first) / TRACK_DAYS) * 100 };
    })
    .filter(({ left }) => left <= 100);
}

export function relativeDay(days: number, t: Translator): string {
  if (days === -1) return t("yesterday");
  if (days < 0) return t("{0} days ago", [-days]);
  if (days === 0) return t("today");
  if (days === 1) return t("tomorrow");
  return days < 14 ? t("in {0} days", [days]) : t("in {0} weeks", [Math.round(days / 7)]);
}
