import { doneDaysOf, expandOccurrences, withDoneDay } from "../../domain/events.ts";
import type { StoreFacade } from "../contract.ts";
import { EVENTS, eventColumns, eventOf } from "../records/event.ts";
import { type Columns, isEmpty, pickColumns } from "../records/table.ts";
import { cloudClient, recordOf, rowOf } from "./frame.ts";
import { allPages } from "./lists.ts";
import { addRow, type Changes, removeRow, replaceIn } from "./together.ts";

const eventIn = (row: Columns) => eventOf(recordOf(EVENTS, row));

export const listEvents: StoreFacade["listEvents"] = async () => {
  const cloud = await cloudClient();
  return (await allPages(() => cloud.from("events").select().order("start_at").order("id"))).map(eventIn);
};

export const getEvent: StoreFacade["getEvent"] = async (eventId) => {
  const cloud = await cloudClient();
  const row = await rowOf(cloud.from("events").select().eq("id", eventId).maybeSingle());
  return row && eventIn(row);
};

export const createEvent: StoreFacade["createEvent"] = async (input) =>
  Number((await addRow("events", eventColumns(input))).id);

export const deleteEvent: StoreFacade["deleteEvent"] = (eventId) => removeRow("events", eventId);

export const setEventDone: StoreFacade["setEventDone"] = async (eventId, day, done) => {
  const cloud = await cloudClient();
  const row = await rowOf(cloud.from("events").select("done_on").eq("id", eventId).maybeSingle());
  if (!row) return;
  const days = withDoneDay(doneDaysOf(row.done_on), day, done);
  // An agent can write numbers there too. One that comes back rounded would never be what is stored.
  const isExact = [row.done_on].flat().every((day) => typeof day === "string");
  await replaceIn("events", eventId, isExact ? row : {}, { done_on: days });
};

export const occurrences: StoreFacade["occurrences"] = async (fromDay, toDay) =>
  expandOccurrences(await listEvents(), fromDay, toDay);

export const changes = {
  async updateEvent(_shared, id, patch, seen) {
    const set = eventColumns(patch);
    const where = { id, ...pickColumns(seen ?? {}, EVENTS.columns) };
    return { steps: isEmpty(set) ? [] : [{ table: "events", set, where, must: true }] };
  },
} satisfies Partial<Changes>;
