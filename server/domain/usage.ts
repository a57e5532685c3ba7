import { fmtSpan } from "./dates.ts";
import { amountOf, matches, readJson, recordOf, UTC_TIME } from "./json.ts";
import { strings } from "./text.ts";
import { createTranslator } from "./translate.ts";
import type { Language, Session, TokenCounts, UsageRecord } from "./types.ts";

/** What agents used, over several sessions. */
export type AgentUse = { sessions: number; tokens: number; ms: number };

export const NO_USE: AgentUse = { sessions: 0, tokens: 0, ms: 0 };
export const NO_TOKENS: TokenCounts = { input: 0, cacheRead: 0, cacheWrite: 0, output: 0 };

export function addTokens(a: TokenCounts, b: TokenCounts): TokenCounts {
  return {
    input: a.input + b.input,
    cacheRead: a.cacheRead + b.cacheRead,
    cacheWrite: a.cacheWrite + b.cacheWrite,
    output: a.output + b.output,
  };
}

export const tokenTotal = ({ input, cacheRead, cacheWrite, output }: TokenCounts) =>
  input + cacheRead + cacheWrite + output;

export const sessionTokens = (usage: UsageRecord | null | undefined): TokenCounts =>
  Object.values(usage?.conversations ?? {}).reduce(addTokens, NO_TOKENS);

export const sessionUse = ({ usage }: Pick<Session, "usage">): AgentUse => ({
  sessions: 1,
  tokens: tokenTotal(sessionTokens(usage)),
  ms: (usage?.activeSeconds ?? 0) * 1000,
});

export const addUse = (a: AgentUse, b: AgentUse): AgentUse => ({
  sessions: a.sessions + b.sessions,
  tokens: a.tokens + b.tokens,
  ms: a.ms + b.ms,
});

export const hasUse = (use: AgentUse | null | undefined): use is AgentUse =>
  !!use && (use.tokens > 0 || use.ms > 0);

/** 950, 1.5k, 15k, 2.5M */
function short(tokens: number): string {
  if (tokens < 1000) return String(Math.round(tokens));
  const [unit, mark] = tokens < 1_000_000 ? [1000, "k"] : [1_000_000, "M"];
  const figure = tokens < 10 * unit ? Math.round((10 * tokens) / unit) / 10 : Math.round(tokens / unit);
  return `${figure}${mark}`;
}

export function usageText({ tokens, ms }: AgentUse, language: Language = "en"): string {
  const t = createTranslator(language);
  const parts = [tokens > 0 && t("{0} tokens", [short(tokens)]), ms > 0 && t("{0} working", [fmtSpan(ms)])];
  return parts.filter(Boolean).join(" · ");
}

export function agentUseLine(use: AgentUse, language: Language = "en"): string {
  const sessions = createTranslator(language).count(use.sessions, "session");
  return [usageText(use, language), sessions].filter(Boolean).join(" · ");
}

export function agentUseShort({ tokens, ms }: AgentUse, language: Language = "en"): string {
  const t = createTranslator(language);
  return t("agents: {0}", [tokens > 0 ? t("{0} tokens", [short(tokens)]) : fmtSpan(ms)]);
}

/** The tokens of one session. */
export function tokensLine(tokens: TokenCounts, language: Language = "en"): string {
  const t = createTranslator(language);
  const total = tokenTotal(tokens);
  if (total === 0) return t("no tokens yet");
  return [
    t("{0} tokens", [short(total)]),
    ...(tokens.cacheRead > 0 ? [t("{0} of them from cache", [short(tokens.cacheRead)])] : []),
    t("{0} output", [short(tokens.output)]),
  ].join(", ");
}

/** What a session's agent has used, from a report or its stored JSON. Null without the time it was reported. */
export function usageOf(value: unknown): UsageRecord | null {
  const report = recordOf(readJson(value));
  if (!report || !matches(report.at, UTC_TIME)) return null;
  const conversations: [string, TokenCounts][] = [];
  for (const [id, counts] of Object.entries(recordOf(report.conversations) ?? {}).slice(0, 20)) {
    const given = recordOf(counts);
    if (given && /^[\w-]{1,64}$/.test(id)) conversations.push([id, tokensOf(given)]);
  }
  return {
    conversations: Object.fromEntries(conversations),
    costUsd: amountOf(report.costUsd, 1e9),
    activeSeconds: amountOf(report.activeSeconds, 1e9),
    models: strings(report.models)
      .filter((model) => /^[\w.:@/-]{1,80}$/.test(model))
      .slice(0, 5),
    at: report.at,
  };
}

function tokensOf(counts: Record<string, unknown>): TokenCounts {
  const tokens = (value: unknown) => Math.round(amountOf(value, 1e13));
  return {
    input: tokens(counts.input),
    cacheRead: tokens(counts.cacheRead),
    cacheWrite: tokens(counts.cacheWrite),
    output: tokens(counts.output),
  };
}
