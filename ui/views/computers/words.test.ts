import { expect, test } from "vitest";
import { createTranslator } from "../../../server/domain/translate.ts";
import type { AgentLogin } from "../../../server/domain/types.ts";
import { loginText, timeAgo } from "./words.ts";

const t = createTranslator("en");

test("what was is told in the largest whole unit, and by its date after a week", () => {
  const now = new Date(2026, 2, 20, 12).getTime();
  const MINUTE = 60_000;
  const DAY = 1440 * MINUTE;
  const cases: [ago: number, text: string][] = [
    [-5 * MINUTE, "just now"],
    [59 * MINUTE, "59 min ago"],
    [DAY - 1, "23 h ago"],
    [2 * DAY - 1, "yesterday"],
    [7 * DAY - 1, "6 days ago"],
    [7 * DAY, "on 13 Mar"],
  ];
  for (const [ago, text] of cases) expect(timeAgo(new Date(now - ago).toISOString(), now, t)).toBe(text);
});

test("a sign-in is named by its method and plan, as far as they are known", () => {
  const cases: [login: AgentLogin, text: string | null][] = [
    [{ state: "in", method: "claude_ai", plan: "max" }, "Claude account · Max"],
    [{ state: "in", method: "anthropic console" }, "API key"],
    [{ state: "in", plan: "pro" }, "Pro"],
    [{ state: "in" }, "Signed in"],
    [{ state: "out", method: "oauth" }, "Signed out"],
    [{ state: "unknown" }, null],
  ];
  for (const [login, text] of cases) expect(loginText(login, t)).toBe(text);
});
