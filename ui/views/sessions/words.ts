import type { SessionItem } from "../../../server/app/data/sessions.ts";
import {
  AGENT_LABEL,
  APP_LABEL,
  CLOUD_LABEL,
  desktopStartText,
  TRUST_WAITING,
} from "../../../server/domain/agents.ts";
import { attentionWords, eventLine, isOverdue } from "../../../server/domain/attention.ts";
import { offText } from "../../../server/domain/computers.ts";
import { dayDiff, momentOf, parseLocal, timeOf, toStamp } from "../../../server/domain/dates.ts";
import { isLiveSession } from "../../../server/domain/sessions.ts";
import type { Translator } from "../../../server/domain/translate.ts";
import {
  handBackSentence,
  longWhen,
  offSentence,
  quietSentence,
  replySentence,
} from "../../sessions/sentences.ts";

/* What the sessions page says of a session. `now` is the view's clock, a local stamp like all its times. */

/** For rows: 14:05, yesterday 14:05 or Tue 3 Mar. */
export function shortWhen(stamp: string, now: string, t: Translator): string {
  const days = dayDiff(stamp, now);
  const time = timeOf(stamp) ?? "";
  if (days === 0) return time;
  return days === 1 ? t("yesterday {0}", [time]) : t.date(parseLocal(stamp), "EEE d MMM");
}

export function placePhrase(
  { agent, surface, device }: Pick<SessionItem, "agent" | "surface" | "device">,
  t: Translator,
): string {
  const on = device ? t(" on {0}", [device]) : "";
  if (surface === "cloud") return t(CLOUD_LABEL[agent]);
  return surface === "desktop" ? t("the {0}{1}", [t(APP_LABEL[agent]), on]) : t("a terminal{0}", [on]);
}

/** Claude Code asks in its terminal whether the folder is trusted. */
const isTrustWait = (item: SessionItem): boolean =>
  item.asksTrust && item.surface === "terminal" && item.awaitedSince !== null;

/** The agent has been quiet for so long that it may wait for the user where it runs. */
const isTerminalWait = (item: SessionItem, now: string): boolean =>
  item.surface !== "cloud" && isOverdue(item.awaitedSince, new Date(momentOf(now)));

/** The end of a session's row. */
export function rowStatus(item: SessionItem, now: string, t: Translator): string {
  const { attention, status, startedAt, finishedAt, endAt } = item;
  const when = (stamp: string) => shortWhen(stamp, now, t);
  // Polish writes "Ciebie" with a capital letter.
  if (attention) return t(attentionWords(attention.kind)).replace(/^./u, (first) => first.toLowerCase());
  if (isLiveSession(item)) return liveStatus(item, now, t);
  if (status === "finished") {
    const how = { done: t("finished"), partial: t("partly done"), blocked: t("stuck") };
    return `${how[item.outcome ?? "done"]} ${when(finishedAt ?? startedAt)}`;
  }
  if (status === "done") return t("done {0}", [when(endAt ?? startedAt)]);
  return status === "closed" ? t("closed before finishing") : t("couldn't start");
}

function liveStatus(item: SessionItem, now: string, t: Translator): string {
  const { status, surface, agent, changes, startedAt, off } = item;
  const inApp = surface === "desktop";
  if (off) return offText(off, t);
  if (status === "starting") {
    return inApp ? t("send the first message") : t("starting · waiting for check-in");
  }
  if (isTrustWait(item) || isTerminalWait(item, now)) {
    return inApp ? t("waiting in the {0}", [t(APP_LABEL[agent])]) : t("waiting in its terminal");
  }
  if (changes) {
    const what = changes.answers ? t("answers") : t("changes");
    return t("{0} since {1}", [what, shortWhen(changes.at, now, t)]);
  }
  const place = surface === "cloud" ? t("in the cloud ") : "";
  return t("{0}since {1}", [place, shortWhen(startedAt, now, t)]);
}

/** How the session stands, in a sentence. */
export function statusSentence(item: SessionItem, now: string, t: Translator): string {
  const { attention, agent, status, note, outcome, startedAt, finishedAt } = item;
  if (attention) return eventLine(attention, t.language);
  if (isLiveSession(item)) return liveSentence(item, now, t);
  const name = AGENT_LABEL[agent];
  if (status === "finished") {
    return handBackSentence(agent, outcome, longWhen(finishedAt ?? startedAt, now, t), t);
  }
  if (status === "done") {
    return finishedAt ? t("Done · {0} finished at {1}", [name, longWhen(finishedAt, now, t)]) : t("Done");
  }
  if (status === "closed") return t("Closed before the agent finished");
  return t("Couldn't start: {0}", [note ? t.generated(note) : t("unknown error")]);
}

function liveSentence(item: SessionItem, now: string, t: Translator): string {
  const { agent, surface, status, changes, startedAt, off } = item;
  const name = AGENT_LABEL[agent];
  const isStarting = status === "starting";
  const since = longWhen(startedAt, now, t);
  if (off) return offSentence(off, t);
  if (isStarting && surface === "desktop") return t.generated(desktopStartText(agent));
  if (isTrustWait(item)) return t(TRUST_WAITING);
  if (isTerminalWait(item, now)) return quietSentence(agent, surface, t);
  if (isStarting) {
    return surface === "cloud"
      ? t("Sending to {0} since {1}", [t(CLOUD_LABEL[agent]), since])
      : t("Starting {0} since {1}", [name, since]);
  }
  if (changes) return replySentence(agent, changes.answers, longWhen(changes.at, now, t), t);
  return t("Running in {0} since {1}", [surface === "terminal" ? name : placePhrase(item, t), since]);
}

/** How long the session went on, or has so far as anybody knows. */
export function durationText(item: SessionItem, now: string, t: Translator): string | null {
  const { status, startedAt, finishedAt, endedAt, endAt, off } = item;
  const latest = off?.lastSeenAt ? toStamp(new Date(off.lastSeenAt)) : now;
  const end = isLiveSession(item) ? latest : (finishedAt ?? endedAt ?? endAt);
  if (status === "failed" || !end) return null;
  const ended = momentOf(end);
  const elapsed = ended - momentOf(startedAt, ended);
  const minutes = Math.max(0, Math.round(elapsed / 60_000));
  const hours = Math.floor(minutes / 60);
  if (minutes < 1) return t("under a minute");
  if (hours < 1) return `${minutes} min`;
  if (hours >= 24) return t("{0} d {1} h", [Math.floor(hours / 24), hours % 24]);
  return minutes % 60 ? t("{0} h {1} min", [hours, minutes % 60]) : t("{0} h", [hours]);
}
