import type { SessionBrief } from "../../../server/app/data/computers-page.ts";
import { fmtTime, toDateStr } from "../../../server/domain/dates.ts";
import type { Translator } from "../../../server/domain/translate.ts";
import type { AgentLogin } from "../../../server/domain/types.ts";

const MINUTE = 60_000;

/** How long ago the moment was, in milliseconds like `now`. */
export function timeAgo(stamp: string, now: number, t: Translator): string {
  const minutes = Math.floor((now - Date.parse(stamp)) / MINUTE);
  if (minutes < 1) return t("just now");
  if (minutes < 60) return t("{0} min ago", [minutes]);
  const hours = Math.floor(minutes / 60);
  if (hours < 24) return t("{0} h ago", [hours]);
  const days = Math.floor(hours / 24);
  if (days === 1) return t("yesterday");
  return days < 7 ? t("{0} days ago", [days]) : t("on {0}", [t.date(stamp, "d MMM")]);
}

export function sessionState(
  { status, outcome, startedAt, isOff }: SessionBrief,
  now: number,
  t: Translator,
): string {
  if (isOff) return t("Offline");
  if (status === "starting") return t("starting");
  if (status === "running") {
    const isToday = startedAt.startsWith(toDateStr(new Date(now)));
    return t("since {0}", [isToday ? fmtTime(startedAt) : t.date(startedAt, "d MMM")]);
  }
  if (outcome === "blocked") return t("stuck, needs you");
  return outcome === "partial" ? t("partly done, waiting") : t("waiting for you");
}

/** How an agent's command line is signed in; null when that isn't known. */
export function loginText({ state, method = "", plan = "" }: AgentLogin, t: Translator): string | null {
  if (state === "out") return t("Signed out");
  if (state !== "in") return null;
  const known = [methodName(method, t), plan.charAt(0).toUpperCase() + plan.slice(1)].filter(Boolean);
  return known.join(" · ") || t("Signed in");
}

function methodName(method: string, t: Translator): string {
  if (/^(oauth|claude[. _-]?ai)$/.test(method)) return t("Claude account");
  if (/^chat[ _-]?gpt$/.test(method)) return "ChatGPT";
  if (/api[ _-]?key|console/.test(method)) return t("API key");
  if (method === "bedrock") return /* not translated */ "Amazon Bedrock";
  if (method === "vertex") return /* not translated */ "Google Vertex AI";
  return method;
}

/** Claude Code puts its account before the names of the account's connectors, in more than one way. */
export const connectorName = (name: string) => name.replace(/^claude[._ ]?ai[ _]/i, "");
