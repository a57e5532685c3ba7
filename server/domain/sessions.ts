import { HARNESS_LABEL, harnessAgent } from "./agents.ts";
import { matches, recordsOf } from "./json.ts";
import { oneLine } from "./text.ts";
import type { Agent, Harness, OtherSession, Outcome, Session, SessionStatus, Verdict } from "./types.ts";

export const OUTCOME_LABEL: Record<Outcome, string> = {
  done: "Done",
  partial: "Partly done",
  blocked: "Blocked",
};

export const VERDICT_LABEL: Record<Verdict, string> = {
  met: "Met",
  partly: "Partly met",
  not_met: "Not met",
};

export const LIVE_STATUSES: readonly SessionStatus[] = ["starting", "running"];

/** The first line of a reply that answers a report's questions, and what tells it from a request for changes. */
export const ANSWERS_HEADING = /* not translated */ "My answers to your questions:";
export const REOPEN_CONFIRM =
  "Reopen this session in a new terminal? Do it when its terminal is gone. If it's still open, close it first: two terminals on one conversation get in each other's way.";
export const OTHER_SESSIONS_MAX = 30;

/** Why a session was closed whose agent lost its access to the plan. */
export const CUT_OFF_TEXT = "Closed when this computer signed in or out";

export const isAnswers = (text: string) => text.startsWith(ANSWERS_HEADING);

/** The reply to a report's questions. Those without an answer are left out, so the others keep their numbers. */
export function answersText(questions: readonly string[], answers: readonly string[], extra: string): string {
  const answered = questions.flatMap((question, index) => {
    const answer = answers[index]?.trim();
    return answer ? [`${index + 1}. ${question}\n${answer}`] : [];
  });
  return [ANSWERS_HEADING, ...answered, extra.trim()].filter(Boolean).join("\n\n");
}

export const isLiveSession = (session: Pick<Session, "status">) => LIVE_STATUSES.includes(session.status);

/** Whether the agent's app has ids of its own for conversations, besides those of the command-line tool behind it. */
const APP_HAS_IDS: Record<Agent, boolean> = { claude: true, codex: false };

/** The command-line conversation behind a session that runs outside the planner. */
export const outsideConversation = ({ harness, ref, cli }: OtherSession): string | null =>
  harness.endsWith("-app") && APP_HAS_IDS[harnessAgent(harness)] ? (cli ?? null) : ref;

const REFERENCE = /^[\w-]{1,80}$/;

/** Agent sessions that run on a computer without having been started from here. */
export function otherSessionsOf(value: unknown): OtherSession[] {
  return recordsOf(value, OTHER_SESSIONS_MAX).flatMap((item): OtherSession[] => {
    const { harness, ref, cli, projectId, state } = item;
    const startedAt = utcOf(item.startedAt);
    const activeAt = utcOf(item.activeAt);
    if (!matches(ref, REFERENCE) || !startedAt || !activeAt) return [];
    if (typeof harness !== "string" || !Object.hasOwn(HARNESS_LABEL, harness)) return [];
    if (state !== "working" && state !== "waiting" && state !== "idle") return [];
    return [
      {
        harness: harness as Harness,
        ref,
        ...(matches(cli, REFERENCE) && { cli }),
        title: oneLine(item.title, 100),
        place: oneLine(item.place, 80),
        projectId: matches(projectId, /^[A-Za-z0-9-]{1,80}$/) ? projectId : null,
        state,
        startedAt,
        activeAt,
      },
    ];
  });
}

function utcOf(value: unknown): string | null {
  const time = typeof value === "string" ? Date.parse(value) : Number.NaN;
  return Number.isNaN(time) ? null : new Date(time).toISOString();
}

export const SESSION_URL = /^https:\/\/[^\s<>"']{1,1000}$/;
