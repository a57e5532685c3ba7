import { expect, test } from "vitest";
import { sessionOf } from "../../server/domain/records.testing.ts";
import { createTranslator } from "../../server/domain/translate.ts";
import type { Outcome, SessionStatus } from "../../server/domain/types.ts";
import { agentWords } from "./agent-words.ts";

type Case = [
  status: SessionStatus,
  known: { events?: [kind: string, text: string][]; outcome?: Outcome; off?: { name: string } },
  words: string,
  detail: string,
];

test("a note says in a few words how its agent stands, and what it said last", () => {
  const cases: Case[] = [
    [
      "running",
      {
        events: [
          ["progress", "Halfway"],
          ["question", "Blue?"],
        ],
      },
      "Has a question",
      "Blue?",
    ],
    [
      "running",
      {
        events: [
          ["question", "Blue?"],
          ["progress", "Halfway"],
        ],
      },
      "Working",
      "Halfway",
    ],
    [
      "running",
      {
        events: [
          ["progress", "Halfway"],
          ["waiting", ""],
        ],
      },
      "Waiting for you",
      "Halfway",
    ],
    ["starting", {}, "Starting", "Noted"],
    ["running", { off: { name: "Atlas" } }, "Atlas · offline", "Noted"],
    ["finished", { outcome: "blocked" }, "Blocked · needs you", "Report"],
    ["finished", { outcome: "partial" }, "Partly done · review", "Report"],
    ["finished", { events: [["question", "Blue?"]] }, "Finished · review", "Noted"],
    ["done", { outcome: "blocked" }, "Marked done", "Report"],
  ];
  for (const [status, { events = [], outcome, off = null }, words, detail] of cases) {
    const known = {
      session: sessionOf(1, { status, note: "Noted" }),
      events: events.map(([kind, text], id) => ({ id, sessionId: "session-1", at: "", kind, text })),
      report: outcome ? { outcome, summary: "Report" } : null,
      off,
    };
    expect(agentWords(known, createTranslator("en"))).toMatchObject({ words, detail });
  }
});
