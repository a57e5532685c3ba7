import { createHash, randomBytes } from "node:crypto";
import { codeFreshUntil } from "../../account/codes.ts";
import { authState, standingOf } from "../../account/connection.ts";
import { nextStep } from "../../account/routing.ts";
import { floatingTaskScope, planOwner } from "../../account/scope.ts";
import { deviceChanges } from "../../device/config.ts";
import { needOf } from "../../domain/attention.ts";
import { isLiveSession, LIVE_STATUSES } from "../../domain/sessions.ts";
import type { AppState, LaunchRequest } from "../../domain/types.ts";
import { MODE } from "../../process/mode.ts";
import { processWide } from "../../process/process-wide.ts";
import { oncePerRequest } from "../../process/request.ts";
import { approvalItems, pendingApprovals } from "../../sessions/approvals.ts";
import { askedHere } from "../../sessions/asks.ts";
import { reopenedSessions } from "../../sessions/open-again.ts";
import { store } from "../../store/facade.ts";
import { pagePlan } from "./page-plan.ts";

const HALF_HOUR = 30 * 60_000;

const NOTHING: Omit<AppState, "version"> = {
  waiting: [],
  attention: [],
  asks: [],
  approvals: [],
  requests: [],
  codeFreshUntil: null,
  signedIn: false,
  owner: null,
  floatingScope: null,
};

/** The store counts its changes from each start anew, so every start has versions of its own. */
const startToken = processWide("start-token", () => randomBytes(4).toString("hex"));

/** Another text after every change that open pages follow. */
export const stateVersion = oncePerRequest(async (): Promise<string> => {
  const auth = await authState();
  const owner = planOwner(auth);
  if (!owner) return `${startToken}-${nextStep(auth)}`;
  const held = approvalItems([]).map(({ id }) => id);
  const approvalsHash = createHash("sha1").update(held.join(","));
  // Both only grow, and so does their sum with every change.
  const changes = (await store.stateVersion()) + deviceChanges();
  return [startToken, owner.slice(0, 8), changes, approvalsHash.digest("hex").slice(0, 8)].join("-");
});

/** Every window asks for this every few seconds, mostly while nothing has changed: then nothing is read again. */
export async function appState(): Promise<AppState> {
  const auth = await authState();
  const owner = planOwner(auth);
  if (!owner) return { ...NOTHING, version: await stateVersion() };

  const now = Date.now();
  const [version, requests] = await Promise.all([
    stateVersion(),
    store.listLaunchRequests({ since: new Date(now - HALF_HOUR).toISOString(), limit: 50 }),
  ]);
  const standing = standingOf(auth);
  let last = lastOf.get(standing);
  if (last?.version !== version) {
    last = { version, records: await readRecords(requests) };
    keepLast(standing, last);
  }
  const { waiting, attention, asks, tasks, devices } = last.records;
  const isOver = (expiresAt: string) => Date.parse(expiresAt) <= now;
  const open = asks.filter(({ expiresAt }) => !isOver(expiresAt));
  const here = await Promise.all(open.map(askedHere));
  const taskOf = ({ taskId }: LaunchRequest) => tasks.find(({ id }) => id === taskId);

  return {
    version,
    waiting,
    attention,
    asks: open.map(({ id, sessionId, kind, tool, text, remoteOk, expiresAt }, index) => ({
      id,
      sessionId,
      kind,
      tool,
      text,
      remoteOk,
      here: here[index]!,
      expiresAt: Date.parse(expiresAt),
    })),
    approvals: approvalItems(tasks).map(({ id, kind, key, title, agent, from, folder }) => ({
      id,
      kind,
      key,
      title,
      agent,
      from,
      ...(kind === "folder" && { folder }),
    })),
    requests: requests.map((request) => ({
      id: request.id,
      kind: request.kind,
      taskId: request.taskId,
      agent: request.agent,
      taskKey: taskOf(request)?.key ?? null,
      taskTitle: taskOf(request)?.title ?? null,
      targetSessionId: request.targetSessionId,
      sessionId: request.sessionId,
      deviceId: request.deviceId,
      deviceName: devices.find(({ id }) => id === request.deviceId)?.name ?? null,
      status: request.status === "pending" && isOver(request.expiresAt) ? "expired" : request.status,
      note: request.note,
      createdAt: request.requestedAt,
      expiresAt: request.expiresAt,
      decidedAt: request.decidedAt,
    })),
    codeFreshUntil: codeFreshUntil(auth),
    signedIn: auth !== null,
    owner,
    floatingScope: floatingTaskScope(auth),
  };
}

type Last = { version: string; records: Awaited<ReturnType<typeof readRecords>> };

/** What the store held when each sign-in last asked. */
const lastOf = processWide("last-states", () => new Map<string, Last>());

/** A host answers many people, and most of them close their pages some time. */
const MOST_SIGN_INS = MODE === "web" ? 200 : 1;

function keepLast(standing: string, last: Last): void {
  lastOf.delete(standing);
  lastOf.set(standing, last);
  const [longestAgo] = lastOf.keys();
  if (lastOf.size > MOST_SIGN_INS) lastOf.delete(longestAgo!);
}

/** What the state takes from the store: only what there is a session, request or approval for. */
async function readRecords(requests: readonly LaunchRequest[]) {
  const [sessions, pending] = await Promise.all([
    store.listSessions({ status: ["finished", ...LIVE_STATUSES] }),
    store.listAsks({ status: ["pending"] }),
  ]);
  const live = sessions.filter(isLiveSession);
  const finished = sessions.filter((session) => !isLiveSession(session));
  const open = pending.filter(({ expiresAt }) => Date.parse(expiresAt) > Date.now());
  const asking = open.map(({ sessionId }) => sessionId);
  const atWork = [...live, ...(await reopenedSessions(live, asking))];
  const ids = atWork.map(({ id }) => id);
  const named = new Set(
    [...sessions, ...atWork, ...requests, ...pendingApprovals()].map(({ taskId }) => taskId),
  );
  const [tasks, briefs, events, devices] = await Promise.all([
    named.size > 0 ? store.listTasks({ ids: [...named] }) : [],
    store.reportBriefs(finished.map(({ id }) => id)),
    store.sessionEventsFor(ids),
    requests.length > 0 ? pagePlan.devices() : [],
  ]);
  const byId = new Map(tasks.map((task) => [task.id, task]));
  const nameOf = (taskId: number) => {
    const task = byId.get(taskId);
    return { key: task?.key ?? null, title: task?.title ?? null };
  };
  return {
    waiting: finished.map(({ id, taskId, note, finishedAt }) => ({
      id,
      ...nameOf(taskId),
      note,
      finishedAt,
      outcome: briefs.get(id)?.outcome ?? null,
      questions: briefs.get(id)?.questions ?? 0,
    })),
    attention: atWork.flatMap((session) => {
      const { id, taskId, agent } = session;
      const event = needOf(session, events[id] ?? []);
      if (!event) return [];
      const { id: eventId, kind, text, at } = event;
      return [{ id, ...nameOf(taskId), eventId, kind, text, at, agent }];
    }),
    asks: open.filter(({ sessionId }) => ids.includes(sessionId)),
    tasks,
    devices,
  };
}
