import { addDaysStr, dateOnly, timeOf } from "./dates.ts";
import type { ProjectTarget } from "./project-targets.ts";
import { urgencyOf } from "./tasks.ts";
import type { EventOccurrence, Task } from "./types.ts";

/** How many days the Upcoming page looks ahead, from tomorrow on. */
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
