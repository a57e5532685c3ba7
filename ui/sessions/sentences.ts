import { AGENT_LABEL, APP_LABEL } from "../../server/domain/agents.ts";
import type { ComputerOff } from "../../server/domain/computers.ts";
import { dateOnly, parseLocal, timeOf } from "../../server/domain/dates.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type { Agent, Outcome, Surface } from "../../server/domain/types.ts";
import { lastSeenText } from "./run-words.ts";

/* What every screen says of a session in the same words. */

/** For sentences: 14:05 or Tue 3 Mar, 14:05. Both are local stamps. */
export const longWhen = (stamp: string, now: string, t: Translator): string =>
  dateOnly(stamp) === dateOnly(now) ? (timeOf(stamp) ?? "") : t.date(parseLocal(stamp), "EEE d MMM, HH:mm");

export function handBackSentence(
  agent: Agent,
  outcome: Outcome | null | undefined,
  when: string,
  t: Translator,
): string {
  const values = [AGENT_LABEL[agent], when];
  if (outcome === "blocked") return t("{0} got stuck at {1} · needs you", values);
  if (outcome === "partial") return t("{0} handed back part of it at {1} · waiting for you", values);
  return t("{0} finished at {1} · waiting for you", values);
}

/** For an agent that should have taken its task up by now. */
export const quietSentence = (agent: Agent, surface: Surface, t: Translator): string =>
  surface === "desktop"
    ? t("Opened in the {0}. Send the first message there to start.", [t(APP_LABEL[agent])])
    : t("{0} hasn't checked in yet. It may be waiting for you in its terminal.", [AGENT_LABEL[agent]]);

/** For an agent whose computer is off. */
export function offSentence({ name, lastSeenAt, readAt }: Omit<ComputerOff, "id">, t: Translator): string {
  const seen = lastSeenText(lastSeenAt, readAt, t).replace(/^./, (letter) => letter.toLowerCase());
  return t("{0} isn't online ({1})", [name, seen]);
}

/** `answers` tells answers to its questions from a request for changes. */
export const replySentence = (agent: Agent, answers: boolean, since: string, t: Translator): string =>
  answers
    ? t("{0} is working with your answers since {1}", [AGENT_LABEL[agent], since])
    : t("{0} is working on your changes since {1}", [AGENT_LABEL[agent], since]);
