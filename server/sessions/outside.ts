import { basename } from "node:path";
import { recentConversations } from "../agents/conversations.ts";
import type { Conversation } from "../agents/transcripts.ts";
import { inside, keyOf, withinReach } from "../device/folders.ts";
import { repoIdentity } from "../device/repository.ts";
import { wasClosedByUser } from "../domain/attention.ts";
import { isLiveSession, OTHER_SESSIONS_MAX } from "../domain/sessions.ts";
import { oneLine } from "../domain/text.ts";
import type { Harness, OtherSession, Project, Session } from "../domain/types.ts";
import { processWide } from "../process/process-wide.ts";
import { store } from "../store/facade.ts";
import { conversationOf } from "./signals.ts";

// Sessions that the user started without the planner, which shows them beside its own.

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const RECENT = 72 * HOUR;
const KEPT = 20_000;

/** An agent in the middle of its turn that writes nothing for longer has probably asked its user something. */
const AT_WORK = 2 * MINUTE;

const last = processWide("other-sessions", () => ({
  key: "",
  at: 0,
  list: null as Promise<OtherSession[]> | null,
}));

/** Those of this computer, latest first, but for the conversations that are known already. */
export function scanOtherSessions(
  projects: readonly Project[],
  known: ReadonlySet<string>,
  now = Date.now(),
): Promise<OtherSession[]> {
  const places = projects.map(({ id, folder, repo }) => [id, folder, repo]);
  const key = JSON.stringify([places, [...known].sort()]);
  if (last.list && last.key === key && now - last.at < KEPT) return last.list;
  const list = scan(projects, known, now);
  Object.assign(last, { key, at: now, list });
  list.catch(() => {
    if (last.list === list) last.list = null;
  });
  return list;
}

async function scan(
  projects: readonly Project[],
  known: ReadonlySet<string>,
  now: number,
): Promise<OtherSession[]> {
  const recent = await recentConversations(now - RECENT);
  const listed = recent
    .filter(({ ref, cli }) => cleanRef(ref) && !known.has(cleanRef(ref)) && !known.has(cleanRef(cli ?? "")))
    .sort((one, other) => other.activeAt - one.activeAt)
    .slice(0, OTHER_SESSIONS_MAX);
  const inReach = await withinReach(listed.map(({ folder }) => folder));
  const projectOf = projectFinder(projects, new Set(inReach));
  return listed.map((found) => otherSession(found, projectOf(found.folder), now));
}

/** Whether the agents of conversations that were at work since then wait for their user now, by each name of theirs. */
export async function restingConversations(since: number, now: number): Promise<Map<string, boolean>> {
  const recent = await recentConversations(Math.max(since - AT_WORK, now - RECENT));
  return new Map(
    recent.flatMap((found) =>
      [found.ref, found.cli ?? found.ref].map((name) => [cleanRef(name), stateOf(found, now) !== "working"]),
    ),
  );
}

/**
 * The conversations for which the planner has a session. One that was only attached is free again once the user has
 * closed that: it may have been the wrong task's.
 */
export async function attachedConversations(): Promise<Set<string>> {
  const [sessions, attached] = await Promise.all([store.listSessions(), store.attachedSessions()]);
  const over = sessions.filter(({ id, status }) => status === "closed" && attached.includes(id));
  const events = await store.sessionEventsFor(over.map(({ id }) => id));
  const taken = sessions.filter(({ id }) => !wasClosedByUser(events[id] ?? []));
  const current = sessions.filter(isLiveSession).flatMap((session) => conversationOf(session) ?? []);
  return new Set([...taken.flatMap(conversationsOf), ...current]);
}

/** The conversations of all sessions, or of all but one. */
export async function knownConversations(but?: string): Promise<Set<string>> {
  return new Set((await store.listSessions()).filter(({ id }) => id !== but).flatMap(conversationsOf));
}

/** The one that a session has, and those that it had before. */
export const conversationsOf = ({ cliSessionId, usage }: Session): string[] => [
  ...(cliSessionId ? [cliSessionId] : []),
  ...Object.keys(usage?.conversations ?? {}),
];

/** What the account's other computers get to know of them; null when that can't be told now. */
export async function reportOtherSessions(now = Date.now()): Promise<OtherSession[] | null> {
  try {
    const sessions = await scanOtherSessions(await store.listProjects(), await attachedConversations(), now);
    // An agent at work would otherwise change the report with every line it writes.
    const roughly = (time: string) => new Date(Math.floor(Date.parse(time) / (5 * MINUTE)) * 5 * MINUTE);
    return sessions.map((session) => ({ ...session, activeAt: roughly(session.activeAt).toISOString() }));
  } catch (failure) {
    console.error("[ombrisk] looking for other sessions failed", failure);
    return null;
  }
}

/** One of this computer's sessions, by what the list calls it, and the folder it works in. */
export async function otherSessionHere(
  harness: Harness,
  ref: string,
  now = Date.now(),
): Promise<{ folder: string; session: OtherSession } | null> {
  const recent = await recentConversations(now - RECENT);
  const found = recent.find((one) => one.harness === harness && ref && cleanRef(one.ref) === ref);
  return found ? { folder: found.folder, session: otherSession(found, null, now) } : null;
}

const cleanRef = (ref: string) => ref.replace(/[^\w-]/g, "").slice(0, 80);

function otherSession(found: Conversation, projectId: string | null, now: number): OtherSession {
  const { harness, ref, folder, title, startedAt, activeAt } = found;
  const cli = cleanRef(found.cli ?? "");
  return {
    harness,
    ref: cleanRef(ref),
    ...(cli && { cli }),
    title: oneLine(title, 100),
    place: oneLine(basename(folder), 80),
    projectId,
    state: stateOf(found, now),
    startedAt: new Date(Math.min(startedAt, activeAt)).toISOString(),
    activeAt: new Date(activeAt).toISOString(),
  };
}

function stateOf({ ended, activeAt }: Conversation, now: number): OtherSession["state"] {
  if (now - activeAt > 6 * HOUR) return "idle";
  return !ended && now - activeAt < AT_WORK ? "working" : "waiting";
}

/** The project in whose folder a session works, else one that has the same repository elsewhere. */
function projectFinder(
  projects: readonly Project[],
  inReach: ReadonlySet<string>,
): (folder: string) => string | null {
  const linked = projects
    .flatMap(({ id, folder }) => (folder ? [{ id, key: keyOf(folder) }] : []))
    .sort((one, other) => other.key.length - one.key.length);
  const wholeRepo = (identity: string | null) => identity?.split("#")[0] ?? null;
  const found = new Map<string, string | null>();
  return (folder) => {
    const key = keyOf(folder);
    if (!found.has(key)) {
      const holder = linked.find((project) => key === project.key || inside(key, project.key));
      const repo = !holder && inReach.has(folder) ? wholeRepo(repoIdentity(folder)) : null;
      const clone = repo ? projects.find((project) => wholeRepo(project.repo) === repo) : null;
      found.set(key, (holder ?? clone)?.id ?? null);
    }
    return found.get(key)!;
  };
}
