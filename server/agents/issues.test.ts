import { expect, test } from "vitest";
import { issueEvent, sessionIssue } from "./issues.ts";

test("an agent's error says what the user has to do", () => {
  const issues: [code: unknown, message: unknown, string][] = [
    ["server_overloaded", null, "capacity"],
    ["ServerOverloadedRetry", null, "error"],
    [null, "The SELECTED model is at capacity.", "capacity"],
    ["server_error", "API Error: 529 Overloaded. Try again in a moment.", "capacity"],
    ["usage_limit_exceeded", null, "limit"],
    [null, "You hit a usage limit", "error"],
    ["thread-in-use", null, "locked"],
    ["x", "This Conversation is open in another app", "locked"],
    [undefined, 5, "error"],
  ];
  for (const [code, message, kind] of issues)
    expect([code, sessionIssue(code, message)]).toEqual([code, kind]);
  expect(issueEvent("codex", "limit")).toMatchObject({
    kind: "limit",
    text: expect.stringMatching(/^Codex stopped at/),
  });
  expect(issueEvent("claude", "toString")).toMatchObject({ kind: "error" });
});
