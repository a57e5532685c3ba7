import { matches, recordsOf } from "./json.ts";
import { VERDICT_LABEL } from "./sessions.ts";
import type { Criterion, ReportLink, Verdict } from "./types.ts";

export function criteriaOf(value: unknown): Criterion[] {
  return recordsOf(value).flatMap(({ text, verdict, note }) => {
    if (typeof text !== "string") return [];
    const known = typeof verdict === "string" && Object.hasOwn(VERDICT_LABEL, verdict);
    return [
      { text, verdict: known ? (verdict as Verdict) : null, note: typeof note === "string" ? note : "" },
    ];
  });
}

export function linksOf(value: unknown): ReportLink[] {
  return recordsOf(value).flatMap(({ label, url }) => {
    if (!matches(url, /^https?:\/\//i)) return [];
    return [{ label: matches(label, /\S/) ? label : url, url }];
  });
}
