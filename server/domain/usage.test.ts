import { expect, test } from "vitest";
import { sessionOf } from "./records.testing.ts";
import type { UsageRecord } from "./types.ts";
import {
  addUse,
  agentUseLine,
  agentUseShort,
  hasUse,
  NO_TOKENS,
  NO_USE,
  sessionTokens,
  sessionUse,
  tokensLine,
  usageOf,
  usageText,
} from "./usage.ts";

test("token counts are short, and round halves up", () => {
  const cases: [number, string][] = [
    [999, "999"],
    [1150, "1.2k"],
    [2000, "2k"],
    [9960, "10k"],
    [15_400, "15k"],
    [999_700, "1000k"],
    [2_500_000, "2.5M"],
    [12_500_000, "13M"],
  ];
  for (const [tokens, text] of cases) expect(usageText({ ...NO_USE, tokens })).toBe(`${text} tokens`);
});

test("what the sessions of a task used is added up and worded", () => {
  const usage: UsageRecord = {
    conversations: {
      one: { input: 1000, cacheRead: 0, cacheWrite: 0, output: 500 },
      two: { input: 0, cacheRead: 2000, cacheWrite: 500, output: 0 },
    },
    costUsd: 0,
    activeSeconds: 5430,
    models: [],
    at: "2026-03-05T10:00:00Z",
  };
  const use = [sessionOf(1, { usage }), sessionOf(1)].map(sessionUse).reduce(addUse, NO_USE);
  expect(agentUseLine(use)).toBe("4k tokens · 1 h 31 min working · 2 sessions");
  expect(agentUseShort(use)).toBe("agents: 4k tokens");
  expect(agentUseShort({ ...use, tokens: 0 }, "pl")).toBe("agenci: 1 h 31 min");
  expect(tokensLine(sessionTokens(usage))).toBe("4k tokens, 2k of them from cache, 500 output");
  expect(tokensLine({ ...NO_TOKENS, input: 10 })).toBe("10 tokens, 0 output");
  expect(tokensLine(NO_TOKENS)).toBe("no tokens yet");
  expect([hasUse(use), hasUse(sessionUse(sessionOf(1))), hasUse(null)]).toEqual([true, false, false]);
});

const AT = "2026-03-05T10:00:00.000Z";

test("usage is bounded, and counts only with its time", () => {
  const conversations = Object.fromEntries(
    Array.from({ length: 25 }, (_, i) => [`c${i}`, { input: i + 0.4 }]),
  );
  const usage = usageOf(JSON.stringify({ at: AT, conversations, costUsd: 1.23456, activeSeconds: -3 }))!;
  expect(Object.keys(usage.conversations)).toHaveLength(20);
  expect(usage.conversations.c3).toEqual({ input: 3, cacheRead: 0, cacheWrite: 0, output: 0 });
  expect(usage).toMatchObject({ costUsd: 1.23456, activeSeconds: 0, models: [], at: AT });

  const odd = {
    "not an id": { input: 1 },
    a: 5,
    b: { input: "7", cacheRead: -1, cacheWrite: 1e20, output: 2 },
  };
  expect(usageOf({ at: AT, conversations: odd, models: ["m-1", "a b", "m:2"] })).toMatchObject({
    conversations: { b: { input: 0, cacheRead: 0, cacheWrite: 1e13, output: 2 } },
    models: ["m-1", "m:2"],
  });
  for (const none of [{ conversations }, { at: "2026-03-05" }, "{", "[]", null])
    expect(usageOf(none)).toBeNull();
});
