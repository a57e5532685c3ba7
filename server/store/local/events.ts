import { expandOccurrences, withDoneDay } from "../../domain/events.ts";
import type { CalendarEvent, EventOccurrence } from "../../domain/types.ts";
import type { EventInput, EventPatch } from "../contract.ts";
import { EVENTS, eventColumns, eventOf } from "../records/event.ts";
import { db, tx } from "./db.ts";
import { keptOccurrences } from "./plan-cache.ts";
import { checkSeen, insertRow, rowsOf, updateRow } from "./rows.ts";

const eventRows = rowsOf(EVENTS);

export function listEvents(): CalendarEvent[] {
  return eventRows("ORDER BY start_at, id").map(eventOf);
}

export function getEvent(eventId: number): CalendarEvent | null {
  const [row] = eventRows("WHERE id = ?", eventId);
  return row ? eventOf(row) : null;
}

export function createEvent(input: EventInput): number {
  return insertRow("events", eventColumns(input));
}

export function updateEvent(eventId: number, patch: EventPatch, seen?: EventPatch): void {
  tx(() => {
    if (seen) checkSeen(eventRows("WHERE id = ?", eventId)[0], seen);
    updateRow("events", eventId, eventColumns(patch));
  });
}

export function deleteEvent(eventId: number): void {
  db().run("DELETE FROM events WHERE id = ?", eventId);
}

export function setEventDone(eventId: number, day: string, done: boolean): void {
  const event = getEvent(eventId);
  if (event) updateRow("events", eventId, { done_on: withDoneDay(event.doneOn, day, done) });
}

export function occurrences(fromDay: string, toDay: string): EventOccurrence[] {
  return [...keptOccurrences(`${fromDay} ${toDay}`, () => readOccurrences(fromDay, toDay))];
}

function readOccurrences(fromDay: string, toDay: string): EventOccurrence[] {
  const events = eventRows(
    "WHERE recurrence = 'weekly' OR substr(start_at, 1, 10) BETWEEN ? AND ? ORDER BY start_at, id",
    fromDay,
    toDay,
  );
  return expandOccurrences(events.map(eventOf), fromDay, toDay);
}
