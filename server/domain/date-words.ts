/*
 * Puts a due date into words: a short chip text, a tone for its urgency and a longer sentence. The
 * distance in calendar days picks one of three branches, for past days, today and days ahead. Only
 * today's branch compares the time of day, in whole minutes.
 */
import { dayDiff, minutesOf, parseLocal, timeOf, toDateStr } from "./dates.ts";
import { createTranslator, formatDate } from "./translate.ts";
import type { Language } from "./types.ts";

// Apart from `dates.ts`, which every start of the server reads first: translations would hold that up.

/** Mon, 5 Jan */
export const fmtDay = (text: string, language: Language = "en") =>
  formatDate(parseLocal(text), "EEE, d MMM", language);

/** 5 Jan */
export const fmtShort = (text: string, language: Language = "en") =>
  formatDate(parseLocal(text), "d MMM", language);

export type DueInfo = {
  /** The short label of a chip. */
  text: string;
  /**
   * "soon" covers the next two days. "overdue" includes a time earlier today, not just past days.
   */
  tone: "overdue" | "today" | "soon" | "later";
  /** The day, a middle dot and how far away it is. */
  long: string;
};

export function dueInfo(
  due: string | null | undefined,
  now = new Date(),
  language: Language = "en",
): DueInfo | null {
  if (!due) return null;
  // Hours don't count here: something due at 00:01 tomorrow is one day away even at 23:59.
  const days = dayDiff(toDateStr(now), due);
  // A damaged date is as good as none.
  if (Number.isNaN(days)) return null;
  const t = createTranslator(language);
  const isPolish = language === "pl";
  const time = timeOf(due);
  const written = (pattern: string) => t.date(parseLocal(due), pattern);

  if (days < 0) {
    const late = -days;
    // Needs no singular, because one day late is replaced by "Yesterday" below. The long form has
    // no such replacement and handles both.
    const text = isPolish ? `${late} dni po terminie` : `${late}d overdue`;
    const howLate = isPolish
      ? `${late} ${late === 1 ? "dzień" : "dni"} po terminie`
      : `${late} ${late === 1 ? "day" : "days"} late`;
    return {
      text: late === 1 ? t("Yesterday") : text,
      tone: "overdue",
      long: `${written("EEE d MMM")} · ${howLate}`,
    };
  }

  if (days === 0) {
    // Without a time the whole day is left, so the task can't be overdue before tomorrow.
    if (!time) return { text: t("Today"), tone: "today", long: t("Today · by end of day") };
    // Seconds are ignored. At 14:30:40 a time of 14:30 leaves 0, which reads as passed but keeps
    // the tone "today". It turns overdue at -1.
    const left = minutesOf(time) - (now.getHours() * 60 + now.getMinutes());
    // For a negative `left` these parts make no sense, but `ahead` is used only above 0.
    const [hours, minutes] = [Math.floor(left / 60), left % 60];
    const ahead = isPolish ? `za ${hours} godz. ${minutes} min` : `in ${hours}h ${minutes}m`;
    const passed = isPolish ? "termin minął" : "passed";
    return {
      text: time,
      tone: left < 0 ? "overdue" : "today",
      long: `${t("Today")}, ${time} · ${left > 0 ? ahead : passed}`,
    };
  }

  const at = time ? `, ${time}` : "";
  // Within six days the weekday is unambiguous. On the seventh it would be today's weekday again,
  // so the month replaces it.
  const day = days === 1 ? t("Tomorrow") : written(days < 7 ? "EEE d" : "d MMM");
  const ahead = isPolish
    ? `za ${days} ${days === 1 ? "dzień" : "dni"}`
    : `in ${days} ${days === 1 ? "day" : "days"}`;
  return {
    text: `${day}${at}`,
    tone: days <= 2 ? "soon" : "later",
    long: `${written("EEE d MMM")}${at} · ${ahead}`,
  };
}
