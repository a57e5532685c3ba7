import { doneDaysOf, expandOccurrences, withDoneDay } from "../../domain/events.ts";
import type { CalendarEvent, EventOccurrence } from "../../domain/types.ts";
import type { EventInput, EventPatch } from "../contract.ts";
import { pickColumns, updateRow } from "./core.ts";
import { db } from "./db.ts";
import { keptOccurrences } from "./plan-cache.ts";

type EventRow = Omit<CalendarEvent, "doneOn"> & { doneOn: string };

const EVENTS = `SELECT id, title, area_id AS areaId, start_at AS start, end_at AS "end", recurrence,
  done_on AS doneOn FROM events`;

const eventOf = (row: EventRow): CalendarEvent => ({ ...row, doneOn: doneDaysOf(row.doneOn) });

export function listEvents(): CalendarEvent[] {
  return db().all<EventRow>(`${EVENTS} ORDER BY start_at, id`).map(eventOf);
}

export function getEvent(eventId: number): CalendarEvent | null {
  const row = db().one<EventRow>(`${EVENTS} WHERE id = ?`, eventId);
  return row ? eventOf(row) : null;
}

export function createEvent(input: EventInput): number {
  return db().insert("events", {
    title: input.title.trim(),
    area_id: input.areaId ?? null,
    start_at: input.start,
    end_at: input.end,
    recurrence: input.recurrence ?? null,
  });
}

export function updateEvent(eventId: number, patch: EventPatch): void {
  const columns = pickColumns(patch, {
    title: "title",
    areaId: "area_id",
    start: "start_at",
    end: "end_at",
    recurrence: "recurrence",
  });
  if (patch.title) columns.title = patch.title.trim();
  updateRow("events", eventId, columns);
}

export function deleteEvent(eventId: number): void {
  db().run("DELETE FROM events WHERE id = ?", eventId);
}

export function setEventDone(eventId: number, day: string, done: boolean): void {
  const event = getEvent(eventId);
  if (event) updateRow("events", eventId, { done_on: JSON.stringify(withDoneDay(event.doneOn, day, done)) });
}

export function occurrences(fromDay: string, toDay: string): EventOccurrence[] {
  return [...keptOccurrences(`${fromDay} ${toDay}`, () => readOccurrences(fromDay, toDay))];
}

function readOccurrences(fromDay: string, toDay: string): EventOccurrence[] {
  const events = db().all<EventRow>(
    `${EVENTS} WHERE recurrence = 'weekly' OR substr(start_at, 1, 10) BETWEEN ? AND ? ORDER BY start_at, id`,
    fromDay,
    toDay,
  );
  return expandOccurrences(events.map(eventOf), fromDay, toDay);
}
