import { amountOf, matches, readJson, recordOf, recordsOf } from "./json.ts";
import { HARNESS_LABEL, OTHER_SESSIONS_MAX, VERDICT_LABEL } from "./labels.ts";
import { oneLine, strings } from "./text.ts";
import type {
  AgentExtras,
  AgentLogin,
  Criterion,
  Harness,
  OtherSession,
  ReportLink,
  TokenCounts,
  UsageRecord,
  Verdict,
} from "./types.ts";

/** What agents and other computers report, made safe to store and to show. */

const UTC_TIME = /^\d{4}-\d{2}-\d{2}T[\d:.]{8,12}Z$/;
const REFERENCE = /^[\w-]{1,80}$/;

/** An MCP server as agents name it in their configuration. */
export const SERVER_NAME = /^[\w.@:+-]{1,48}$/;

/** Connectors of an agent's account may have spaces in their names, and so may the tools a task needs. */
export const TOOL_NAME = /^[\w .@:+-]{1,48}$/;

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

/** Agent sessions that run on a computer without having been started from here. */
export function otherSessionsOf(value: unknown): OtherSession[] {
  return recordsOf(value, OTHER_SESSIONS_MAX).flatMap((item): OtherSession[] => {
    const { harness, ref, cli, projectId, state } = item;
    const startedAt = utcOf(item.startedAt);
    const activeAt = utcOf(item.activeAt);
    if (!matches(ref, REFERENCE) || !startedAt || !activeAt) return [];
    if (typeof harness !== "string" || !Object.hasOwn(HARNESS_LABEL, harness)) return [];
    if (state !== "working" && state !== "waiting" && state !== "idle") return [];
    return [
      {
        harness: harness as Harness,
        ref,
        ...(matches(cli, REFERENCE) && { cli }),
        title: oneLine(item.title, 100),
        place: oneLine(item.place, 80),
        projectId: matches(projectId, /^[A-Za-z0-9-]{1,80}$/) ? projectId : null,
        state,
        startedAt,
        activeAt,
      },
    ];
  });
}

export function loginOf(value: unknown): AgentLogin {
  const { state, method, plan } = recordOf(value) ?? {};
  const name = (text: unknown) => {
    const clean = typeof text === "string" ? text.trim().toLowerCase() : "";
    return /^[a-z0-9][a-z0-9 ._-]{0,23}$/.test(clean) ? clean : null;
  };
  const [methodName, planName] = [name(method), name(plan)];
  return {
    state: state === "in" || state === "out" ? state : "unknown",
    ...(methodName && { method: methodName }),
    ...(planName && { plan: planName }),
  };
}

/** The servers, plugins, skills and hooks an agent has besides ours, at most `longest` names of each kind. */
export function extrasOf(value: unknown, longest = 12): AgentExtras | undefined {
  const report = recordOf(value);
  if (!report) return undefined;
  const names = (list: unknown, form: RegExp) =>
    strings(list)
      .filter((name) => form.test(name))
      .slice(0, longest);
  const { skills, accountAt } = report;
  return {
    mcp: names(report.mcp, SERVER_NAME),
    plugins: names(report.plugins, SERVER_NAME),
    skills: Number.isInteger(skills) ? Math.min(Math.max(skills as number, 0), 9999) : 0,
    hooks: names(report.hooks, /^[A-Za-z]{1,40}$/),
    ...(matches(accountAt, UTC_TIME) && { account: names(report.account, TOOL_NAME), accountAt }),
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

function utcOf(value: unknown): string | null {
  const time = typeof value === "string" ? Date.parse(value) : Number.NaN;
  return Number.isNaN(time) ? null : new Date(time).toISOString();
}
