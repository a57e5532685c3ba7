import { serviceTime } from "../../account/service-clock.ts";
import { isLiveSession } from "../../domain/sessions.ts";
import type { Session, SessionAsk, SessionEvent, SessionStatus } from "../../domain/types.ts";
import type { StoreFacade } from "../contract.ts";
import { noteWithoutId } from "../on-this-computer.ts";
import { ANSWERED, ASKS, askOf, newAsk } from "../records/ask.ts";
import {
  newSession,
  newSessionEvent,
  SESSION_EVENTS,
  SESSIONS,
  sessionChange,
  sessionOf,
} from "../records/session.ts";
import { type Columns, isEmpty } from "../records/table.ts";
import { cloudClient, inChunks, isUuid, mustSucceed, recordOf, rowOf, rowsOf } from "./frame.ts";
import { allPages } from "./lists.ts";
import { addRow, type Changes } from "./together.ts";

const sessionIn = (row: Columns): Session => sessionOf(recordOf(SESSIONS, row));

const isAtWork = ({ status }: Columns) => isLiveSession({ status: status as SessionStatus });

/** Newest first. */
export const listSessions: StoreFacade["listSessions"] = async (filter = {}) => {
  const { taskId, taskIds, status, surface, agent, deviceId } = filter;
  if (taskIds?.length === 0 || status?.length === 0 || (deviceId && !isUuid(deviceId))) return [];
  const cloud = await cloudClient();
  const rows = await allPages((ids) => {
    let sessions = cloud.from("sessions").select();
    if (ids) sessions = sessions.in("id", ids);
    if (taskId !== undefined) sessions = sessions.eq("task_id", taskId);
    if (taskIds) sessions = sessions.in("task_id", taskIds);
    if (status) sessions = sessions.in("status", status);
    if (surface) sessions = sessions.eq("surface", surface);
    if (agent) sessions = sessions.eq("agent", agent);
    if (deviceId) sessions = sessions.eq("device_id", deviceId);
    return sessions.order("started_at", { ascending: false }).order("id");
  }, isAtWork);
  return rows.map(sessionIn);
};

export const getSession: StoreFacade["getSession"] = async (sessionId) => {
  const cloud = await cloudClient();
  const row = await rowOf(cloud.from("sessions").select().eq("id", sessionId).maybeSingle());
  return row && sessionIn(row);
};

export const latestSession: StoreFacade["latestSession"] = async (taskId) => {
  const cloud = await cloudClient();
  const sessions = cloud.from("sessions").select().eq("task_id", taskId);
  const [row] = await rowsOf(sessions.order("started_at", { ascending: false }).order("id").limit(1));
  return row ? sessionIn(row) : null;
};

export const createSession: StoreFacade["createSession"] = async (input) => {
  const row = await addRow("sessions", newSession(input));
  noteWithoutId(input.deviceId);
  return sessionIn(row);
};

export const changes = {
  async updateSession(_shared, id, patch, seen) {
    const set = sessionChange(patch);
    const where = { id, ...seen };
    return { steps: isEmpty(set) ? [] : [{ table: "sessions", set, where, ...(seen && { must: true }) }] };
  },

  addSessionEvent: async (_shared, sessionId, kind, text = "") => ({
    steps: [{ table: "session_events", add: newSessionEvent(sessionId, kind, text) }],
  }),
} satisfies Partial<Changes>;

export const sessionEvents: StoreFacade["sessionEvents"] = async (sessionId) =>
  (await sessionEventsFor([sessionId]))[sessionId]!;

const SESSIONS_AT_ONCE = 50;

export const sessionEventsFor: StoreFacade["sessionEventsFor"] = async (sessionIds) => {
  const events: Record<string, SessionEvent[]> = Object.fromEntries(sessionIds.map((id) => [id, []]));
  if (sessionIds.length === 0) return events;
  const cloud = await cloudClient();
  const read = (ids: string[]) =>
    allPages(() => cloud.from("session_events").select().in("session_id", ids).order("id"));
  for (const row of await inChunks(Object.keys(events), read, SESSIONS_AT_ONCE)) {
    events[String(row.session_id)]!.push(recordOf(SESSION_EVENTS, row));
  }
  return events;
};

/** When each session's work was last marked done. */
export const doneTimes: StoreFacade["doneTimes"] = async () => {
  const cloud = await cloudClient();
  const rows = await allPages(() =>
    cloud.from("session_events").select("id, session_id, at").eq("kind", "done").order("id"),
  );
  return new Map(rows.map((row) => [String(row.session_id), String(row.at)]));
};

/** The ids of those that the user began elsewhere. */
export const attachedSessions: StoreFacade["attachedSessions"] = async () => {
  const cloud = await cloudClient();
  const rows = await allPages(() =>
    cloud.from("session_events").select("id, session_id").eq("kind", "attached").order("id"),
  );
  return rows.map((row) => String(row.session_id));
};

const ASK = Object.values(ASKS.columns).join();
const MOST_ASKS = 200;

const askIn = (row: Columns): SessionAsk => askOf(recordOf(ASKS, row));

export const createAsk: StoreFacade["createAsk"] = async (input) =>
  askIn(
    await addRow("session_asks", newAsk({ ...input, expiresAt: serviceTime(Date.parse(input.expiresAt)) })),
  );

export const getAsk: StoreFacade["getAsk"] = async (askId) => {
  if (!isUuid(askId)) return null;
  const cloud = await cloudClient();
  const row = await rowOf(cloud.from("session_asks").select(ASK).eq("id", askId).maybeSingle());
  return row && askIn(row);
};

export const listAsks: StoreFacade["listAsks"] = async ({ sessionIds, status, kind } = {}) => {
  const cloud = await cloudClient();
  const read = (ids?: string[]) => {
    let asks = cloud.from("session_asks").select(ASK);
    if (ids) asks = asks.in("session_id", ids);
    if (status) asks = asks.in("status", status);
    if (kind) asks = asks.eq("kind", kind);
    return rowsOf(asks.order("asked_at", { ascending: false }).limit(MOST_ASKS));
  };
  return (await (sessionIds ? inChunks(sessionIds, read) : read())).map(askIn);
};

/** The database knows whether it is still asked, and who may answer. */
export const answerAsk: StoreFacade["answerAsk"] = async (askId, answer) => {
  if (!isUuid(askId)) throw new Error(ANSWERED);
  const cloud = await cloudClient();
  const answered = cloud.from("session_asks").update({ status: "answered", answer }).eq("id", askId);
  const row = await rowOf(answered.select(ASK).maybeSingle());
  if (!row) throw new Error(ANSWERED);
  return askIn(row);
};

export const settleAsk: StoreFacade["settleAsk"] = async (askId, status) => {
  if (!isUuid(askId)) return;
  const cloud = await cloudClient();
  await mustSucceed(cloud.from("session_asks").update({ status }).eq("id", askId).eq("status", "pending"));
};
