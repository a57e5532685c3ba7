import type { TaskNoteSnapshot } from "../../server/app/notes/snapshot.ts";
import { attentionOf, attentionWords, eventLine, planOf } from "../../server/domain/attention.ts";
import { offText } from "../../server/domain/computers.ts";
import { isLiveSession } from "../../server/domain/sessions.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type { AgentPlan, Outcome, SessionStatus } from "../../server/domain/types.ts";

type Known = Pick<TaskNoteSnapshot, "session" | "events" | "report" | "off">;

export type AgentWords = {
  /** The agent waits for the user. */
  needs: boolean;
  words: string;
  /** What it says itself. */
  detail: string;
  plan: AgentPlan | null;
};

const STANDS: Record<SessionStatus, string> = /* translated */ {
  starting: "Starting",
  running: "Working",
  finished: "Finished · review",
  done: "Marked done",
  closed: "Session closed",
  failed: "Couldn't start",
};

const UNFINISHED: Partial<Record<Outcome, string>> = /* translated */ {
  blocked: "Blocked · needs you",
  partial: "Partly done · review",
};

/** How the task's newest session stands, in a few words. */
export function agentWords({ session, events, report, off }: Known, t: Translator): AgentWords | null {
  if (!session) return null;
  const { status } = session;
  const note = session.note ? t.generated(session.note) : "";
  if (!isLiveSession(session)) {
    const finished = status === "finished";
    const words = (finished && report && UNFINISHED[report.outcome]) || STANDS[status];
    return { needs: finished, words: t(words), detail: report?.summary || note, plan: null };
  }
  const attention = attentionOf(events);
  const progress = events.findLast(({ kind }) => ["progress", "issue", "picked_up"].includes(kind));
  const said = attention?.text ? attention : progress;
  const stands = off ? offText(off, t) : t(STANDS[status]);
  return {
    needs: attention !== null,
    words: attention ? t(attentionWords(attention.kind)) : stands,
    detail: said?.text ? eventLine(said, t.language) : note,
    plan: planOf(events),
  };
}
