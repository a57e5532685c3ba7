import { fmtSpan } from "./dates.ts";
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
