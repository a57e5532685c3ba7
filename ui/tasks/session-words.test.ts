import { expect, test } from "vitest";
import type { ComputerOff } from "../../server/domain/computers.ts";
import { sessionOf, taskOf } from "../../server/domain/records.testing.ts";
import { createTranslator } from "../../server/domain/translate.ts";
import type { Session, SessionEvent, SessionReport, Task } from "../../server/domain/types.ts";
import { statusLine } from "./session-words.ts";

const event = (kind: string, text = "") =>
  ({ id: 1, sessionId: "session-1", at: "2026-03-02T08:00:00", kind, text }) as SessionEvent;
const report = (change: Partial<SessionReport>) => ({ sessionId: "session-1", ...change }) as SessionReport;

type Case = {
  session?: Partial<Session>;
  task?: Partial<Task>;
  events?: SessionEvent[];
  reports?: SessionReport[];
  asksTrust?: boolean;
  off?: ComputerOff;
  /** Seconds since the session started. */
  after?: number;
};

test("one sentence says how a session stands, and whether it needs the user", () => {
  const running = { status: "running" } as const;
  const inApp = { status: "starting", surface: "desktop" } as const;
  const sentBack = { changes: "Blue, please", changesAt: "2026-03-02T09:05:00" };
  const cases: [Case, tone: string, text: string][] = [
    [{ session: running, events: [event("permission", "Run it?")], asksTrust: true }, "accent", "Run it?"],
    [{ session: inApp }, "accent", "Send the prepared first message in the Claude app"],
    [{ session: running, asksTrust: true }, "accent", "Claude Code is asking whether you trust this folder."],
    [
      { session: running, asksTrust: true, events: [event("picked_up")] },
      "neutral",
      "Running in Claude Code",
    ],
    [{ session: running, after: 91 }, "accent", "Claude Code hasn't checked in yet."],
    [{ session: { ...inApp, ...running }, after: 91 }, "accent", "Opened in the Claude app."],
    [
      { session: { ...running, surface: "cloud" }, after: 91 },
      "neutral",
      "Running in Claude Code on the web",
    ],
    [{ session: { status: "starting" } }, "neutral", "Starting Claude Code · waiting"],
    [
      { session: running, reports: [report({ sessionId: "other" }), report(sentBack)] },
      "neutral",
      "Claude Code is working on your changes since 09:05",
    ],
    [
      { session: running, reports: [report({ ...sentBack, changes: "My answers to your questions:\n" })] },
      "neutral",
      "Claude Code is working with your answers since 09:05",
    ],
    [
      { session: { finishedAt: "2026-03-02T08:22:00" }, reports: [report({ outcome: "done" })] },
      "accent",
      "Claude Code finished at 08:22 · waiting for you",
    ],
    [
      { session: { finishedAt: "2026-03-02T08:22:00" }, after: 3 * 86_400 },
      "accent",
      "Claude Code finished at Mon 2 Mar, 08:22 · waiting for you",
    ],
    [
      { session: { ...running, surface: "cloud" }, after: 86_400 },
      "neutral",
      "Running in Claude Code on the web since Mon 2 Mar, 08:00",
    ],
    [
      { session: running, off: { id: "1", name: "Atlas", lastSeenAt: null, readAt: 0 }, after: 91 },
      "dim",
      "Atlas isn't online (never online)",
    ],
    [{ reports: [report({ outcome: "blocked" })] }, "accent", "Claude Code got stuck at 08:00 · needs you"],
    [{ reports: [report({ outcome: "partial" })] }, "accent", "Claude Code handed back part of it"],
    [{ session: { status: "done" } }, "faint", "Claude Code finished, marked done"],
    [
      { session: { status: "done" }, events: [event("done", "The task was canceled")] },
      "faint",
      "Claude Code finished, task canceled",
    ],
    [
      {
        session: { status: "done" },
        task: { status: "done" },
        events: [event("done", "The task was canceled")],
      },
      "faint",
      "Claude Code finished, marked done",
    ],
    [{ session: { status: "closed" } }, "dim", "Claude Code session closed before it finished"],
    [{ session: { status: "failed", note: "No terminal" } }, "danger", "Couldn't start: No terminal"],
    [{ session: { status: "failed" } }, "danger", "Couldn't start: unknown error"],
  ];
  for (const [{ session, task, after = 0, ...given }, tone, text] of cases) {
    const now = new Date(new Date(2026, 2, 2, 8).getTime() + after * 1000);
    const records = { session: sessionOf(1, session), task: taskOf(1, task) };
    const known = { events: [], reports: [], asksTrust: false, off: null, ...given, ...records };
    expect(statusLine(known, now, createTranslator("en"))).toEqual({
      tone,
      text: expect.stringContaining(text),
    });
  }
});
