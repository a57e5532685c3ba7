import {
  addDaysStr,
  dateOnly,
  dayDiff,
  hhmm,
  isDay,
  minutesOf,
  mondayOf,
  parseLocal,
  timeOf,
  toDateStr,
  toDateTimeStr,
} from "../../domain/dates.ts";
import { DAY, EVENT_TITLE_MAX, eventMinutes, expandOccurrences } from "../../domain/events.ts";
import { withLineChanges } from "../../domain/text-changes.ts";
import type { ActionResult } from "../../domain/types.ts";
import type { EventInput, EventPatch } from "../../store/contract.ts";
import { store } from "../../store/facade.ts";
import { untilCurrent } from "../../store/outdated.ts";
import { refreshAndAnswer, refuse } from "./guard.ts";
import { createInPlace } from "./places.ts";

type EventEdit = { title: string; areaId?: string | null; start: string; end: string; weekly: boolean };

/** A day and time that exists: neither 30 February nor a time that the clock skips. */
function isLocalDateTime(value: unknown): value is string {
  return (
    typeof value === "string" &&
    /^\d{4}-\d\d-\d\dT\d\d:\d\d$/.test(value) &&
    toDateTimeStr(parseLocal(value)) === value
  );
}

export async function createEventAction(input: EventInput): Promise<ActionResult> {
  if (!input.title?.trim()) return refuse("Give the activity a title");
  if (![input.start, input.end].every(isLocalDateTime)) return refuse("That isn't a day and time");
  await createInPlace(input, store.createEvent);
  return refreshAndAnswer();
}

/**
 * `occurrence` is the start of the one that was edited: a weekly activity moves as a whole, by as many days. What is
 * still as the user `began` stays as it is stored: an agent may have moved the activity meanwhile.
 */
export const updateEventAction = (...edit: Parameters<typeof editEvent>): Promise<ActionResult> =>
  untilCurrent(() => editEvent(...edit));

async function editEvent(
  eventId: number,
  occurrence: string,
  edit: EventEdit,
  began?: EventEdit,
): Promise<ActionResult> {
  const event = await store.getEvent(eventId);
  if (!event) return refuse("That activity is no longer in the calendar");
  const title = typeof edit.title === "string" ? edit.title.trim() : "";
  if (!title) return refuse("Give the activity a title");
  if (title.length > EVENT_TITLE_MAX) return refuse("Keep the title under 200 characters");
  const { start, end } = edit;
  if (![occurrence, start, end].every(isLocalDateTime)) return refuse("That isn't a day and time");
  // One that was entered late in the evening may last past midnight: what nobody changed is no reason to refuse.
  const before = began ?? expandOccurrences([event], dateOnly(occurrence), dateOnly(occurrence))[0];
  if (start !== before?.start || end !== before.end) {
    if (dateOnly(start) !== dateOnly(end)) return refuse("An activity starts and ends on the same day");
    if (end <= start) return refuse("The end has to be after the start");
  }

  const wasWeekly = event.recurrence === "weekly";
  const weekly = edit.weekly === began?.weekly ? wasWeekly : edit.weekly === true;
  // From week to week: another device may have moved it to another day of its week since.
  const daysLater = wasWeekly ? Math.max(0, dayDiff(weekOf(event.start), weekOf(occurrence))) : 0;
  const times = began ? joinedTimes(edit, began, moved(event, daysLater)) : edit;
  const areaId = edit.areaId ?? null;
  const isMoved =
    !began || (["start", "end", "weekly"] as const).some((field) => edit[field] !== began[field]);
  const { id, doneOn, ...seen } = event;
  const patch: EventPatch = {
    ...(title !== began?.title && {
      title: began ? withLineChanges(title, began.title, event.title) : title,
    }),
    ...(areaId !== began?.areaId && { areaId }),
    ...(isMoved && { ...moved(times, weekly ? -daysLater : 0), recurrence: weekly ? "weekly" : null }),
  };
  await store.updateEvent(eventId, patch, seen);
  return refreshAndAnswer();
}

const weekOf = (start: string) => toDateStr(mondayOf(parseLocal(start)));

type Times = Pick<EventEdit, "start" | "end">;

const moved = ({ start, end }: Times, days: number): Times => ({
  start: `${addDaysStr(start, days)}T${timeOf(start)}`,
  end: `${addDaysStr(end, days)}T${timeOf(end)}`,
});

/** A day, a time or a length that the user left as it was is what somebody else has made of it meanwhile. */
function joinedTimes(edit: Times, began: Times, now: Times): Times {
  const chosen = <Value>(part: (times: Times) => Value) => part(part(edit) === part(began) ? now : edit);
  const day = chosen(({ start }) => dateOnly(start));
  const time = chosen(({ start }) => timeOf(start)!);
  const end = minutesOf(time) + chosen(eventMinutes);
  return { start: `${day}T${time}`, end: `${addDaysStr(day, end / DAY)}T${hhmm(end % DAY)}` };
}

export async function deleteEventAction(eventId: number): Promise<ActionResult> {
  await store.deleteEvent(eventId);
  return refreshAndAnswer();
}

export async function setEventDoneAction(eventId: number, day: string, done: boolean): Promise<ActionResult> {
  if (!isDay(day)) return refuse("That isn't a day");
  return untilCurrent(async () => {
    if (!(await store.getEvent(eventId))) return refuse("That activity is no longer in the calendar");
    await store.setEventDone(eventId, day, done === true);
    return refreshAndAnswer();
  });
}
