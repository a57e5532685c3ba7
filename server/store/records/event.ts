import { doneDaysOf } from "../../domain/events.ts";
import type { CalendarEvent } from "../../domain/types.ts";
import type { EventPatch } from "../contract.ts";
import { type Columns, pickColumns, type Table } from "./table.ts";

/** What a caller may give. */
const GIVEN = {
  title: "title",
  areaId: "area_id",
  start: "start_at",
  end: "end_at",
  recurrence: "recurrence",
} satisfies Record<keyof EventPatch, string>;

export const EVENTS: Table<CalendarEvent> = {
  name: "events",
  columns: { id: "id", ...GIVEN, doneOn: "done_on" },
  forms: { doneOn: "json" },
};

export const eventOf = (row: CalendarEvent): CalendarEvent => ({ ...row, doneOn: doneDaysOf(row.doneOn) });

/** Of a new activity or of a change. */
export function eventColumns(input: EventPatch): Columns {
  const columns = pickColumns(input, GIVEN);
  if (input.title) columns.title = input.title.trim();
  return columns;
}
