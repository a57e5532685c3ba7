import { z } from "zod";
import { isOpenTask } from "../../domain/counts.ts";
import { addDaysStr, dateOnly, dayDiff, parseLocal, toDateStr, workDayOf } from "../../domain/dates.ts";
import {
  daysToReach,
  freeMinutes,
  type Plan,
  planTimeBlocks,
  type TimeBlock,
  totalMinutes,
} from "../../domain/planner.ts";
import { PRIORITY_LABEL } from "../../domain/tasks.ts";
import type { EventOccurrence, Settings, Task } from "../../domain/types.ts";
import { leftOver } from "../../domain/week.ts";
import type { Write } from "../../store/contract.ts";
import { store, together } from "../../store/facade.ts";
import { isDueOn, isOverdue } from "../due.ts";
import { dateField } from "../fields.ts";
import { readDate, readDay, shiftDate } from "../readers.ts";
import { refuse } from "../refusal.ts";
import { defineTool } from "../registry.ts";
import {
  agendaEventLine,
  block,
  dayText,
  durationText,
  eventText,
  hours,
  nowLine,
  type PlaceNames,
  placeNames,
  taskLine,
  taskLines,
  weekdayDate,
} from "../texts.ts";

const LONGEST_AGENDA = 14;

export const getAgenda = defineTool({
  name: "get_agenda",
  title: "Get agenda",
  description:
    "Day-by-day plan: fixed events, tasks due or planned, and the auto-planner's focus blocks that fill free work time with open tasks, plus free time and what didn't fit, for planning a day or week.",
  kind: "read",
  input: {
    from: dateField.describe("Defaults to today").optional(),
    to: dateField.describe("Defaults to from; at most 14 days").optional(),
  },
  async handler(input) {
    const now = new Date();
    const today = toDateStr(now);
    const from = readDay(input.from, now) ?? today;
    const to = readDay(input.to, now) ?? from;
    if (to < from) refuse("to is before from.");
    const span = dayDiff(from, to) + 1;
    if (span > LONGEST_AGENDA) refuse(`Ask for at most ${LONGEST_AGENDA} days at a time.`);

    const ahead = daysToReach(to, today);
    const [names, tasks, settings, events, sessions] = await Promise.all([
      placeNames(),
      store.listTasks(),
      store.getSettings(),
      store.occurrences(ahead > 0 && today < from ? today : from, to),
      store.listSessions({ status: ["finished"] }),
    ]);
    const plan = ahead > 0 ? planTimeBlocks({ tasks, events, sessions, settings, now, days: ahead }) : null;
    const open = tasks.filter(isOpenTask);
    const agenda: Agenda = { names, open, settings, events, plan, now };
    const days = Array.from({ length: span }, (_, index) => dayPart(addDaysStr(from, index), agenda));
    const overdue = from <= today && today <= to ? open.filter((task) => isOverdue(task, today)) : [];
    const { workStart, workEnd, lunchStart, lunchEnd } = settings;
    return [
      nowLine(now),
      ...days,
      section("Overdue", taskLines(overdue, names)),
      section(
        "Didn't fit into free focus time",
        plan &&
          leftOver(plan, tasks, to).map(
            ({ key, title, minutes }) => `${key} ${title} · ${durationText(minutes)} left`,
          ),
      ),
      `Focus blocks are suggestions: open tasks without an agent that have a due date, a planned day or urgent/high priority fill free time within work hours ${workStart}–${workEnd} (break ${lunchStart}–${lunchEnd}), most urgent first. Change them by changing the tasks' planned days, due dates, priorities (${PRIORITY_LABEL[1]} first) or estimates.`,
    ]
      .filter(Boolean)
      .join("\n\n");
  },
});

type Agenda = {
  names: PlaceNames;
  open: Task[];
  settings: Settings;
  events: EventOccurrence[];
  plan: Plan | null;
  now: Date;
};

/** Nothing for a section without items. */
const section = (title: string, items: readonly string[] | null) =>
  items?.length ? block(title, items) : null;

function dayPart(day: string, { names, open, settings, events, plan, now }: Agenda): string {
  const today = toDateStr(now);
  const isWorkDay = settings.workDays.includes(workDayOf(day));
  const ofDay = events.filter(({ start }) => dateOnly(start) === day);
  const blocks = plan?.blocks.filter(({ start }) => dateOnly(start) === day) ?? [];
  const due = open.filter((task) => isDueOn(task, day));
  const planned = open.filter((task) => task.plannedDate === day && !due.includes(task));

  let freeTime: string | null = null;
  if (day >= today && isWorkDay) {
    const from = day === today ? now : parseLocal(day);
    const free = freeMinutes({ events: ofDay, settings, now: from, days: 1 });
    const left = day === today ? " left" : "";
    freeTime = `Free focus time${left}: ${durationText(free)} · planned: ${durationText(totalMinutes(blocks))}`;
  }

  const lines = [
    section(
      "Calendar",
      ofDay.map((event) => agendaEventLine(event, names)),
    ),
    section("Focus blocks (auto-planned)", blocks.map(blockLine)),
    section("Due", taskLines(due, names)),
    section("Planned", taskLines(planned, names)),
    freeTime,
  ].filter(Boolean);
  const heading = `${weekdayDate(day)}${day === today ? " (today)" : ""}${isWorkDay ? "" : " · day off"}`;
  return [heading, ...(lines.length > 0 ? lines : ["Nothing scheduled."])].join("\n");
}

function blockLine(focus: TimeBlock): string {
  const work =
    focus.kind === "check" ? `Review ${focus.key} (an agent finished it)` : `${focus.key} ${focus.title}`;
  return `${hours(focus)} ${work}`;
}

export const rescheduleDay = defineTool({
  name: "reschedule_day",
  title: "Move a day's plans",
  description:
    "Move everything planned for one day to another: tasks planned for that day, one-off calendar events (same times), and optionally deadlines. Weekly events stay where they are.",
  kind: "write",
  input: {
    from: dateField,
    to: dateField,
    include: z.enum(["tasks", "events", "both"]).describe("Default both").optional(),
    move_deadlines: z
      .boolean()
      .describe("Also move open tasks that are due that day (default false)")
      .optional(),
  },
  async handler({ include = "both", move_deadlines: withDeadlines, ...input }) {
    const now = new Date();
    const from = readDate(input.from, now, "drop");
    const to = readDate(input.to, now, "drop");
    if (from === to) refuse("from and to are the same day.");
    const writes: Write[] = [];
    const lines = [
      ...(include === "events" ? [] : await movedTasks(writes, from, to, withDeadlines === true)),
      ...(include === "tasks" ? [] : await movedEvents(writes, from, to)),
    ];
    await together(...writes);
    if (lines.length === 0) return `Nothing to move on ${dayText(from)}.`;
    return [`From ${dayText(from)} to ${dayText(to)}:`, ...lines].join("\n");
  },
});

async function movedTasks(
  writes: Write[],
  from: string,
  to: string,
  withDeadlines: boolean,
): Promise<string[]> {
  const [names, tasks] = await Promise.all([placeNames(), store.listTasks()]);
  const planned: string[] = [];
  const due: string[] = [];
  for (const task of tasks.filter(isOpenTask)) {
    const moved = { ...task };
    if (task.plannedDate === from) {
      moved.plannedDate = to;
      writes.push(["updateTask", task.id, { plannedDate: to }]);
      planned.push(`Planned ${to}: ${taskLine(moved, names)}`);
    }
    if (withDeadlines && task.dueDate && isDueOn(task, from)) {
      moved.dueDate = to + task.dueDate.slice(10);
      writes.push(["updateTask", task.id, { dueDate: moved.dueDate }]);
      due.push(`Due ${to}: ${taskLine(moved, names)}`);
    }
  }
  return [...planned, ...due];
}

async function movedEvents(writes: Write[], from: string, to: string): Promise<string[]> {
  const [names, events, occurrences] = await Promise.all([
    placeNames(),
    store.listEvents(),
    store.occurrences(from, from),
  ]);
  const lines: string[] = [];
  for (const event of events) {
    if (event.recurrence || dateOnly(event.start) !== from) continue;
    const days = dayDiff(from, to);
    const times = { start: shiftDate(event.start, days), end: shiftDate(event.end, days) };
    writes.push(["updateEvent", event.id, times]);
    lines.push(`Moved ${eventText({ ...event, ...times }, names)}`);
  }
  const weekly = occurrences.filter((event) => event.weekly);
  if (weekly.length === 0) return lines;
  const left = weekly.map(({ title, start }) => `${title} ${start.slice(11, 16)}`);
  return [...lines, `Left in place (weekly): ${left.join(", ")}`];
}
