import { z } from "zod";
import { addDaysStr, dateOnly, dayDiff, hhmm, minutesOf, timeOf, toDateStr } from "../../domain/dates.ts";
import { eventMinutes } from "../../domain/events.ts";
import type { CalendarEvent } from "../../domain/types.ts";
import { store } from "../../store/facade.ts";
import { areaField, dateField, dateTimeField, eventTitleField } from "../fields.ts";
import { eventById, resolveAreaOrInbox } from "../lookups.ts";
import { eventEnd, readDate, readDay, readMoment, shiftDate } from "../readers.ts";
import { refuse } from "../refusal.ts";
import { defineTool } from "../registry.ts";
import { agendaEventLine, block, dayText, eventText, placeNames, weekdayDate } from "../texts.ts";

const LONGEST_RANGE = 92;

export const listEvents = defineTool({
  name: "list_events",
  title: "List calendar events",
  description:
    "Fixed calendar activities (meetings, gym, appointments) between two dates, including weekly ones. Each shows its event id for update_event and delete_event.",
  kind: "read",
  input: {
    from: dateField.describe("Defaults to today").optional(),
    to: dateField.describe("Defaults to 6 days after from").optional(),
    area: areaField.optional(),
  },
  async handler(input) {
    const now = new Date();
    const from = readDay(input.from, now) ?? toDateStr(now);
    const to = readDay(input.to, now) ?? addDaysStr(from, 6);
    if (to < from) refuse("to is before from.");
    if (dayDiff(from, to) > LONGEST_RANGE) refuse("Ask for at most three months at a time.");
    const areaId = input.area === undefined ? undefined : await areaIdOf(input.area);
    const [names, events] = await Promise.all([placeNames(), store.occurrences(from, to)]);
    const wanted = events.filter((event) => areaId === undefined || event.areaId === areaId);
    if (wanted.length === 0) return `No events from ${dayText(from)} to ${dayText(to)}.`;
    return [...Map.groupBy(wanted, ({ start }) => dateOnly(start))]
      .map(([day, ofDay]) =>
        block(
          weekdayDate(day),
          ofDay.map((event) => agendaEventLine(event, names)),
        ),
      )
      .join("\n\n");
  },
});

const areaIdOf = async (text: string | null) => (await resolveAreaOrInbox(text))?.id ?? null;

const duration = z.int().min(5).max(1440);

export const createEvent = defineTool({
  name: "create_event",
  title: "Create calendar event",
  description:
    "Add a fixed activity to the calendar (a meeting, workout, appointment). The auto-planner keeps focus time around it. Weekly events repeat on the same weekday.",
  kind: "create",
  input: {
    title: eventTitleField,
    start: dateTimeField.describe('Start with a time, e.g. "2026-09-26T14:00" or "friday 14:00"'),
    end: z.string().describe('End time ("15:30") or date-time on the same day').optional(),
    duration_minutes: duration.describe("Used when end is left out; default 60").optional(),
    area: areaField.optional(),
    weekly: z.boolean().optional(),
  },
  async handler(input) {
    const now = new Date();
    if (!input.title.trim()) refuse("An event needs a title.");
    const start = readDate(input.start, now, "required");
    const id = await store.createEvent({
      title: input.title.trim(),
      areaId: input.area === undefined ? null : await areaIdOf(input.area),
      start,
      end: eventEnd(start, input.end, input.duration_minutes, now),
      recurrence: input.weekly ? "weekly" : null,
    });
    return `Created ${eventText(await eventById(id), await placeNames())}.`;
  },
});

export const updateEvent = defineTool({
  name: "update_event",
  title: "Update or move calendar event",
  description:
    "Rename an event, change its area, or move it: to a new start (keeps its length), to another day at the same time (move_to_date), or by a number of days or minutes. For a weekly event this moves the whole series.",
  kind: "write",
  input: {
    event: z.int().describe("Event id from list_events"),
    title: eventTitleField.optional(),
    area: areaField.nullable().describe('An area, or null / "none" for no area').optional(),
    start: dateTimeField
      .describe("New start with a time; the length stays unless you give end or duration_minutes")
      .optional(),
    move_to_date: dateField.describe("Same times, another day").optional(),
    shift_days: z.int().min(-366).max(366).optional(),
    shift_minutes: z
      .int()
      .min(-1440)
      .max(1440)
      .describe("Move earlier (negative) or later on the same day")
      .optional(),
    end: z.string().describe('New end time ("15:30") or date-time on the same day').optional(),
    duration_minutes: duration.optional(),
    weekly: z.boolean().describe("Turn repeating on or off").optional(),
  },
  async handler({ event: id, title, area, weekly, ...times }) {
    const event = await eventById(id);
    const moved = movedTimes(event, times, new Date());
    if (title !== undefined && !title.trim()) refuse("The title can't be empty.");
    await store.updateEvent(event.id, {
      title: title?.trim(),
      areaId: area === undefined ? undefined : await areaIdOf(area),
      ...moved,
      recurrence: weekly === undefined ? undefined : weekly ? "weekly" : null,
    });
    return `Updated ${eventText(await eventById(id), await placeNames())}.`;
  },
});

type Times = {
  start?: string;
  move_to_date?: string;
  shift_days?: number;
  shift_minutes?: number;
  end?: string;
  duration_minutes?: number;
};

function movedTimes(event: CalendarEvent, times: Times, now: Date): { start: string; end: string } {
  const { start, move_to_date: day, shift_days: days, shift_minutes: minutes } = times;
  if ([start, day, days, minutes].filter((way) => way !== undefined).length > 1) {
    refuse("Use only one of start, move_to_date, shift_days and shift_minutes.");
  }
  const byDays = day === undefined ? (days ?? 0) : dayDiff(event.start, readDate(day, now, "drop"));
  const moved = { start: shiftDate(event.start, byDays), end: shiftDate(event.end, byDays) };
  if (start !== undefined) moved.start = readMoment(event.start, start, now);
  if (minutes !== undefined) moved.start = shiftTime(event, minutes);

  const { end, duration_minutes: length } = times;
  if (end?.trim() || length !== undefined) moved.end = eventEnd(moved.start, end, length, now);
  else if (start !== undefined || minutes !== undefined) {
    moved.end = eventEnd(moved.start, undefined, eventMinutes(event), now);
  }
  return moved;
}

function shiftTime(event: CalendarEvent, minutes: number): string {
  const start = minutesOf(timeOf(event.start) ?? "") + minutes;
  if (start < 0 || start + eventMinutes(event) > 24 * 60) {
    refuse("That would move the event into another day. Use shift_days or move_to_date for that.");
  }
  return `${dateOnly(event.start)}T${hhmm(start)}`;
}

export const deleteEvent = defineTool({
  name: "delete_event",
  title: "Delete calendar event",
  description:
    "Remove an event from the calendar. For a weekly event this removes every occurrence. It can't be undone.",
  kind: "delete",
  input: { event: z.int() },
  async handler({ event: id }) {
    const event = await eventById(id);
    const text = eventText(event, await placeNames());
    await store.deleteEvent(event.id);
    return `Deleted ${text}.`;
  },
});
