import { eventLine } from "../server/domain/attention.ts";
import type { Translator } from "../server/domain/translate.ts";
import type { AppState, AttentionKind } from "../server/domain/types.ts";
import type { Notice } from "./notification.ts";

const lines = (...texts: (string | null)[]) => texts.filter(Boolean).join("\n");

const subjectOf = (key: string | null, t: Translator) => key || t("A session");

/** A session whose agent has handed the work back. */
export function finishedNotice(session: AppState["waiting"][number], t: Translator): Notice {
  const { key, title, note, outcome, questions } = session;
  const count = questions === 1 ? t("1 question") : t("{0} questions", [questions]);
  const values = [subjectOf(key, t), questions ? t(" · {0} for you", [count]) : ""];
  const titles = {
    blocked: t("{0} is blocked{1}", values),
    partial: t("{0} is partly done{1}", values),
    done: t("{0} is finished{1}", values),
  };
  // With an outcome it's what the agent wrote: "Added the button".
  const said = outcome ? note : note && t.generated(note);
  return { title: titles[outcome ?? "done"] ?? titles.done, body: lines(title, said) };
}

/* translated */ const ATTENTION_TITLES: Record<AttentionKind, string> = {
  waiting: "{0} is waiting for you",
  permission: "{0} asks for your permission",
  question: "{0} has a question for you",
  input: "{0} has a question for you",
  limit: "{0} stopped at a usage limit",
  capacity: "{0}: model at capacity",
  locked: "{0}: conversation open elsewhere",
  error: "{0}: agent stopped on an error",
  setup: "{0}: check agent startup",
  send_prompt: "{0}: send the first message",
};

/** A running session whose agent waits for the user. */
export function attentionNotice(session: AppState["attention"][number], t: Translator): Notice {
  const { key, title, kind, text } = session;
  return {
    title: t(ATTENTION_TITLES[kind], [subjectOf(key, t)]),
    body: lines(title, text && eventLine(session, t.language)),
  };
}

type Approval = AppState["approvals"][number];

/** What somebody else wants this computer to do. Nothing starts until the user allows it. */
export function approvalNotice(approval: Approval, t: Translator): Notice {
  const { kind, folder, title, from } = approval;
  const asked = t("Asked by {0}. Open Tavrenly to allow or refuse it.", [t.generated(from)]);
  return {
    title: approvalTitle(approval, t),
    body: lines(kind === "folder" ? (folder ?? null) : title, asked),
  };
}

/** The agent comes with its surface: "Claude Code · Terminal". */
function approvalTitle({ kind, key, title, agent }: Approval, t: Translator): string {
  const subject = key || t("a session");
  const [name = "", ...surface] = agent.split(" · ");
  const place = [name, ...surface.map((label) => t(label))].join(" · ");
  switch (kind) {
    case "folder":
      // The rest are names that the user gave.
      return t("Use a folder for {0}?", [title.endsWith("'s workspace") ? t.generated(title) : title]);
    case "resume":
      if (agent.endsWith("· Cloud")) return t("Pull {0} in from the cloud?", [subject]);
      return t("Resume {0} with {1}?", [subject, place]);
    case "changes":
      return t("Send {0} back to {1} with changes?", [subject, name || t("its agent")]);
    default:
      return t("Start {0} with {1}?", [subject, place]);
  }
}
