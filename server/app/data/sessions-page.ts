import { setTimeout } from "node:timers/promises";
import { usesCloud } from "../../account/connection.ts";
import { DRIVERS } from "../../agents/driver.ts";
import { runsHere } from "../../agents/this-device.ts";
import { deviceConfig } from "../../device/config.ts";
import { forAgents } from "../../domain/agents.ts";
import { awaitedSince, isFromOutside, needOf } from "../../domain/attention.ts";
import { computerNeeded, deviceOnline } from "../../domain/computers.ts";
import { todayStr } from "../../domain/dates.ts";
import { isLiveSession } from "../../domain/sessions.ts";
import { taskHref } from "../../domain/tasks.ts";
import type { OtherSession, Project, ReportBrief, Session } from "../../domain/types.ts";
import { MODE } from "../../process/mode.ts";
import { processWide } from "../../process/process-wide.ts";
import { changesProblemIn, changesViaIn, untakenIn } from "../../sessions/lifecycle.ts";
import { reopenedSessions } from "../../sessions/open-again.ts";
import { attachedConversations, scanOtherSessions } from "../../sessions/outside.ts";
import { store } from "../../store/facade.ts";
import { pagePlan } from "./page-plan.ts";
import {
  attachableTasks,
  endOf,
  groupSessions,
  initialSession,
  nextInLine,
  outsideGroups,
  type SessionItem,
  type SessionsData,
  type SessionWork,
  startableTasks,
} from "./sessions.ts";

/** What the sessions page shows. `asked` is the session that its address names. */
export async function sessionsPage(asked: string | null): Promise<SessionsData> {
  const [own, outside] = await Promise.all([ownSessions(asked), outsideSessions()]);
  const attachable = outside.others.length > 0 ? own.attachable : [];
  return { ...own, ...outside, attachable };
}

async function ownSessions(asked: string | null): Promise<Omit<SessionsData, "others" | "isLooking">> {
  const [version, sessions, tasks, projects, edges, doneTimes, devices, computersOff] = await Promise.all([
    store.stateVersion(),
    pagePlan.sessions(),
    pagePlan.tasks(),
    pagePlan.projects(),
    store.listEdges(),
    store.doneTimes(),
    pagePlan.devices(),
    pagePlan.computersOff(),
  ]);
  const live = sessions.filter(isLiveSession);
  const atWork = [...live, ...(await reopenedSessions(live))];
  const events = await store.sessionEventsFor(atWork.map(({ id }) => id));
  const eventsOf = ({ id }: Session) => events[id] ?? [];
  const tasksById = new Map(tasks.map((task) => [task.id, task]));
  const ended = (session: Session) =>
    endOf(session, doneTimes.get(session.id), tasksById.get(session.taskId));
  const groups = groupSessions(sessions, {
    needsUser: (session) => needOf(session, eventsOf(session)) !== null,
    isOff: (session) => computerNeeded(session, computersOff) !== null,
    endOf: ended,
    today: todayStr(),
    asked,
  });

  const listed = groups.flatMap(({ items }) => items);
  const ids = listed.map(({ id }) => id);
  const [briefs, pending] = await Promise.all([store.reportBriefs(ids), store.pendingImages(ids)]);
  const newest = newestReports(listed, briefs);
  const busy = new Set(live.map(({ taskId }) => taskId));
  const isHere = MODE === "desktop" && live.length > 0;
  const willAsk = isHere ? forAgents((agent) => DRIVERS[agent].settings.trustCheck?.()) : null;

  function itemOf(session: Session): SessionItem {
    const { taskId, usage: _, ...record } = session;
    const { id, status, agent, surface, folder, deviceId } = session;
    const task = tasksById.get(taskId);
    const project = projects.find((one) => one.id === task?.projectId);
    const report = briefs.get(id);
    const isLive = isLiveSession(session);
    const handedBack = status === "finished" || status === "done";
    const context = { task, live: busy.has(taskId), newest: newest.get(taskId) };
    const attention = needOf(session, eventsOf(session));
    const next = nextInLine(taskId, edges, tasksById);
    return {
      ...record,
      // A report begins with it.
      note: report && status !== "failed" ? null : session.note,
      device: devices.find((device) => device.id === deviceId)?.name ?? null,
      off: computerNeeded(session, computersOff),
      endAt: isLive || status === "finished" ? null : ended(session),
      task: task ? { id: task.id, key: task.key, title: task.title } : null,
      project: project ? { id: project.id, name: project.name } : null,
      href: task ? taskHref(task) : null,
      attention: attention && { kind: attention.kind, text: attention.text },
      awaitedSince: awaitedSince(session, eventsOf(session)),
      asksTrust:
        isLive &&
        surface === "terminal" &&
        folder !== null &&
        runsHere(deviceId) &&
        (willAsk?.[agent]?.(folder) ?? false),
      outcome: report?.outcome ?? null,
      changes: report?.changes ?? null,
      images: (report?.images ?? 0) + (pending.get(id)?.length ?? 0),
      canRequestChanges: handedBack && changesProblemIn(session, context) === null,
      changesVia: handedBack ? changesViaIn(session, context) : null,
      next: next && {
        id: next.id,
        key: next.key,
        title: next.title,
        href: taskHref(next),
        canStart: (next.status === "todo" || next.status === "backlog") && !busy.has(next.id),
      },
    };
  }

  return {
    groups: groups.map((group) => ({ ...group, items: group.items.map(itemOf) })),
    initialId: initialSession(groups, asked),
    startable: startableTasks(tasks, projects, busy),
    attachable: attachableTasks(tasks, projects, busy),
    version,
  };
}

/** By task, the one with the highest id. */
function newestReports(sessions: readonly Session[], briefs: ReadonlyMap<string, ReportBrief>) {
  const newest = new Map<number, { id: number; sessionId: string }>();
  for (const { id: sessionId, taskId } of sessions) {
    const id = briefs.get(sessionId)?.id;
    if (id && id > (newest.get(taskId)?.id ?? 0)) newest.set(taskId, { id, sessionId });
  }
  return newest;
}

const lastSeen = processWide("outside-sessions-seen", () => ({ sessions: null as OtherSession[] | null }));

/** The time that a page gives to the look through this computer. */
const PATIENCE = 50;

/**
 * The look through the agents' files can take a second. The page then shows what was found last, and the next one has
 * the rest.
 */
async function foundHere(projects: readonly Project[], attached: ReadonlySet<string>) {
  const found = scanOtherSessions(projects, attached).then(
    (sessions) => {
      lastSeen.sessions = sessions;
      return sessions;
    },
    (failure) => {
      console.error("[ombrisk] looking for other sessions failed", failure);
      return lastSeen.sessions ?? [];
    },
  );
  const inTime = await Promise.race([found, setTimeout(PATIENCE, null)]);
  return { sessions: inTime ?? lastSeen.sessions ?? [], isLooking: !inTime };
}

async function outsideSessions(): Promise<Pick<SessionsData, "others" | "isLooking">> {
  const [projects, devices, inCloud, attached] = await Promise.all([
    pagePlan.projects(),
    pagePlan.devices(),
    usesCloud(),
    attachedConversations(),
  ]);
  const isDesktop = MODE === "desktop";
  const { name, deviceId } = deviceConfig();
  const { sessions, isLooking } = isDesktop
    ? await foundHere(projects, attached)
    : { sessions: [], isLooking: false };
  const here = { id: "here", computer: name, here: true, online: true, sessions };
  const elsewhere = devices
    .filter(({ id, revokedAt }) => !revokedAt && !(isDesktop && inCloud && id === deviceId))
    .map((device) => ({
      id: device.id,
      computer: device.name,
      here: false,
      online: deviceOnline(device),
      sessions: device.otherSessions,
    }));
  return { others: outsideGroups([here, ...elsewhere], attached, projects), isLooking };
}

/** What the open session shows beside its row; null when it is gone. */
export async function sessionWork(sessionId: string): Promise<SessionWork | null> {
  const [session, events, reports, pending, requests] = await Promise.all([
    store.getSession(sessionId),
    store.sessionEvents(sessionId),
    store.reportsForSessions([sessionId]),
    store.pendingImages([sessionId]),
    store.listLaunchRequests({ targetSessionId: sessionId }),
  ]);
  if (!session) return null;
  return {
    usage: session.usage,
    isOutside: events.some(isFromOutside),
    events,
    reports: reports.get(sessionId) ?? [],
    pending: pending.get(sessionId) ?? [],
    untaken: untakenIn(session, requests),
  };
}
