import { AGENT_LABEL, desktopStartText, TRUST_WAITING } from "../../server/domain/agents.ts";
import {
  attentionOf,
  checkedIn,
  eventLine,
  needOf,
  TASK_CANCELED,
  waitingInTerminal,
} from "../../server/domain/attention.ts";
import type { ComputerOff } from "../../server/domain/computers.ts";
import { toStamp } from "../../server/domain/dates.ts";
import { isAnswers, isLiveSession } from "../../server/domain/sessions.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type {
  Agent,
  Session,
  SessionEvent,
  SessionReport,
  Surface,
  Task,
} from "../../server/domain/types.ts";
import {
  handBackSentence,
  longWhen,
  offSentence,
  quietSentence,
  replySentence,
} from "../sessions/sentences.ts";

/* What an agent does on a task, in a sentence. */

const PLACES: Record<Surface, Record<Agent, string>> = /* translated */ {
  terminal: { claude: "in a terminal", codex: "in a terminal" },
  desktop: { claude: "in the Claude app", codex: "in the Codex app" },
  cloud: { claude: "in Claude Code on the web", codex: "in Codex cloud" },
};

export const surfacePhrase = (agent: Agent, surface: Surface, t: Translator) => t(PLACES[surface][agent]);

/** What the session handed back last, whichever report is shown. */
export const reportOf = ({ id }: Session, reports: readonly SessionReport[]) =>
  reports.find(({ sessionId }) => sessionId === id);

/** Whom the sentence calls: the accent is for what needs the user. */
export type Tone = "accent" | "neutral" | "faint" | "dim" | "danger";

export type Known = {
  session: Session;
  task: Pick<Task, "status">;
  events: readonly SessionEvent[];
  /** On the task, the newest first. */
  reports: readonly SessionReport[];
  /** The agent first asks about its folder. */
  asksTrust: boolean;
  /** The session's computer, if that is off. */
  off: ComputerOff | null;
};

export function statusLine(known: Known, now: Date, t: Translator): { tone: Tone; text: string } {
  const { session, task, events, reports } = known;
  const { agent, status, note, startedAt, finishedAt } = session;
  if (isLiveSession(session)) return liveLine(known, now, t);
  const need = needOf(session, events);
  if (need) return { tone: "accent", text: eventLine(need, t.language) };
  const name = AGENT_LABEL[agent];
  switch (status) {
    case "finished": {
      const outcome = reportOf(session, reports)?.outcome;
      const when = longWhen(finishedAt ?? startedAt, toStamp(now), t);
      return { tone: "accent", text: handBackSentence(agent, outcome, when, t) };
    }
    case "done": {
      // Whoever opened the task again may have marked it done since.
      const isCanceled =
        task.status !== "done" && events.findLast(({ kind }) => kind === "done")?.text === TASK_CANCELED;
      const text = isCanceled
        ? t("{0} finished, task canceled", [name])
        : t("{0} finished, marked done", [name]);
      return { tone: "faint", text };
    }
    case "closed":
      return { tone: "dim", text: t("{0} session closed before it finished", [name]) };
    default: {
      const reason = note ? t.generated(note) : t("unknown error");
      return { tone: "danger", text: t("Couldn't start: {0}", [reason]) };
    }
  }
}

function liveLine({ session, events, reports, asksTrust, off }: Known, now: Date, t: Translator) {
  const { agent, status, surface, startedAt } = session;
  const name = AGENT_LABEL[agent];
  const needsYou = (text: string) => ({ tone: "accent" as const, text });
  const when = (stamp: string) => longWhen(stamp, toStamp(now), t);
  const atWork = (text: string) => ({ tone: "neutral" as const, text });

  const attention = attentionOf(events);
  if (attention) return needsYou(eventLine(attention, t.language));
  if (off) return { tone: "dim" as const, text: offSentence(off, t) };
  if (status === "starting" && surface === "desktop") return needsYou(t.generated(desktopStartText(agent)));
  if (asksTrust && surface === "terminal" && !checkedIn(events)) return needsYou(t(TRUST_WAITING));
  if (surface !== "cloud" && waitingInTerminal(session, events, now)) {
    return needsYou(quietSentence(agent, surface, t));
  }
  if (status === "starting") {
    return atWork(t("Starting {0} · waiting for the agent to check in", [name]));
  }
  const report = reportOf(session, reports);
  if (report?.changes && report.changesAt) {
    return atWork(replySentence(agent, isAnswers(report.changes), when(report.changesAt), t));
  }
  const since = when(startedAt);
  return atWork(
    surface === "terminal"
      ? t("Running in {0} since {1}", [name, since])
      : t("Running {0} since {1}", [surfacePhrase(agent, surface, t), since]),
  );
}
