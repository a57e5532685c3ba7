import { expect, test } from "vitest";
import {
  attentionOf,
  attentionWords,
  checkedIn,
  eventLine,
  mcpProblemsOf,
  mcpProblemsText,
  planOf,
  planText,
  waitingInTerminal,
} from "./attention.ts";
import type { SessionEvent, SessionStatus } from "./types.ts";

const event = (kind: string, text = "", at = "2026-03-05T10:00:00"): SessionEvent => ({
  id: 1,
  sessionId: "s",
  at,
  kind,
  text,
});

test("the newest event that is not neutral decides whether a session needs the user", () => {
  const cases: [kinds: string, attention: string | null][] = [
    ["waiting connected", "waiting"],
    ["permission progress", null],
    ["question progress", null],
    ["question waiting", "waiting"],
    ["mcp_status environment", null],
    ["", null],
  ];
  for (const [kinds, attention] of cases) {
    const events = kinds.split(" ").map((kind) => event(kind));
    expect(attentionOf(events)?.kind ?? null, kinds).toBe(attention);
  }
  expect(["limit", "input", "constructor"].map(attentionWords)).toEqual([
    "Paused: usage limit",
    "Has a question",
    "Has a question",
  ]);
});

test("a session checks in again after it was sent back or reopened", () => {
  expect(checkedIn([event("picked_up"), event("changes_requested")])).toBe(false);
  expect(checkedIn([event("changes_requested"), event("attached")])).toBe(true);
  expect(checkedIn([event("picked_up"), event("resumed", "Reopened in a terminal.")])).toBe(false);
  expect(checkedIn([event("picked_up"), event("resumed", "Went on")])).toBe(true);
});

test("a live session that stays quiet for more than 90 seconds may wait in its terminal", () => {
  const waits = (seconds: number, events: SessionEvent[], status: SessionStatus = "running") =>
    waitingInTerminal(
      { status, startedAt: "2026-03-05T10:00:00" },
      events,
      new Date(2026, 2, 5, 10, 0, seconds),
    );
  expect(waits(90, [])).toBe(false);
  expect(waits(91, [])).toBe(true);
  expect(waits(91, [], "finished")).toBe(false);
  expect(waits(91, [event("picked_up")])).toBe(false);
  expect(waits(600, [event("changes_requested", "", "2026-03-05T10:09:30")])).toBe(false);
});

test("events read as one line, in the system's words or the agent's own", () => {
  const plan = event("plan", "[x] a\n[ ] b\nnote");
  expect(eventLine(plan)).toBe("Plan: 1 of 2 steps done");
  expect(eventLine(plan, "pl")).toBe("Plan: wykonane kroki: 1 z 2");
  expect(eventLine(event("question", "Waiting for you"), "pl")).toBe("Waiting for you");
  expect(eventLine(event("waiting", "Waiting for you"), "pl")).toBe("Czeka na Ciebie");
  expect(eventLine(event("working", "Codex is working again"), "pl")).toBe("Codex znów pracuje");
  expect(eventLine(event("finished", "You marked it finished: Tested"), "pl")).toBe(
    "Oznaczono jako ukończone: Tested",
  );
  expect(eventLine(event("finished", "Checked"), "pl")).toBe("Checked");
  expect(eventLine(event("started"))).toBe("started");
  const runs = event(
    "environment",
    "Codex says it runs as gpt-5, with the MCP servers time, a; the servers of its plugins b",
  );
  expect(eventLine(runs)).toBe(runs.text);
  expect(eventLine(runs, "pl")).toBe(
    "Codex pracuje jako gpt-5, z serwerami MCP time, a; serwerami wtyczek b",
  );
});

test("the newest plan gives its steps back", () => {
  const steps = [
    { text: "Read", done: true },
    { text: "[ ] Write", done: false },
  ];
  expect(planOf([event("plan", "[ ] old"), event("plan", planText(steps)), event("progress")])).toEqual({
    steps,
    at: "2026-03-05T10:00:00",
  });
  expect(planOf([event("plan", "[X] no\n[x] ")])).toBeNull();
  expect(planOf([])).toBeNull();
});

test("the last report of the agent's servers tells what it lacks", () => {
  const lacks = event("mcp_status", mcpProblemsText("Claude Code", ["mail", "files"]));
  expect(mcpProblemsOf([lacks, event("progress")])).toBe("mail, files");
  expect(mcpProblemsOf([lacks, event("mcp_status", "All servers are available again")])).toBeNull();
  expect(mcpProblemsOf([event("mcp_status", "Not available to Codex: a\nb")])).toBeNull();
});
