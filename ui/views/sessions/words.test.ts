import { expect, test } from "vitest";
import type { SessionItem } from "../../../server/app/data/sessions.ts";
import { toStamp } from "../../../server/domain/dates.ts";
import { sessionOf } from "../../../server/domain/records.testing.ts";
import { createTranslator } from "../../../server/domain/translate.ts";
import { longWhen } from "../../sessions/sentences.ts";
import { durationText, placePhrase, rowStatus, statusSentence } from "./words.ts";

const t = createTranslator("en");
const seen = new Date("2026-03-03T09:17:00");
const atlas = {
  id: "atlas",
  name: "Atlas",
  lastSeenAt: seen.toISOString(),
  readAt: seen.getTime() + 7_200_000,
};

const itemOf = (change: Partial<SessionItem>): SessionItem => ({
  ...sessionOf(1, { startedAt: "2026-03-03T09:12:00" }),
  device: null,
  endAt: null,
  task: null,
  project: null,
  href: null,
  attention: null,
  awaitedSince: null,
  asksTrust: false,
  outcome: null,
  changes: null,
  images: 0,
  canRequestChanges: false,
  changesVia: null,
  next: null,
  off: null,
  ...change,
});

test("a row says how its session stands, and since when", () => {
  const finished = { finishedAt: "2026-03-03T14:05:00" } as const;
  const live = { status: "running" } as const;
  const waits = { ...live, awaitedSince: "2026-03-03T15:00:00" } as const;
  const cases: [Partial<SessionItem>, string, now?: string][] = [
    [{ ...finished, outcome: "blocked" }, "stuck 14:05"],
    [{ ...finished, outcome: "blocked" }, "stuck yesterday 14:05", "2026-03-04T08:00:00"],
    [{ ...finished, outcome: "partial" }, "partly done Tue 3 Mar", "2026-03-05T08:00:00"],
    [{}, "finished 09:12"],
    [live, "since 09:12"],
    [{ ...live, surface: "cloud" }, "in the cloud since 09:12"],
    [{ ...live, off: atlas }, "Atlas · offline"],
    [{ ...live, changes: { at: "2026-03-03T15:10:00", answers: true } }, "answers since 15:10"],
    [{ ...live, changes: { at: "2026-03-03T15:10:00", answers: false } }, "changes since 15:10"],
    [{ ...waits, attention: { kind: "permission", text: "ls" } }, "asks your permission"],
    [waits, "since 09:12", "2026-03-03T15:01:30"],
    [waits, "waiting in its terminal", "2026-03-03T15:01:31"],
    [{ ...waits, asksTrust: true }, "waiting in its terminal", "2026-03-03T15:00:01"],
    [{ ...waits, surface: "desktop" }, "waiting in the Claude app"],
    [{ ...waits, surface: "cloud" }, "in the cloud since 09:12"],
    [{ ...waits, status: "starting" }, "starting · waiting for check-in"],
    [{ ...waits, status: "starting", surface: "desktop" }, "send the first message"],
    [{ status: "done", endAt: "2026-03-02T10:00:00" }, "done yesterday 10:00"],
    [{ status: "closed" }, "closed before finishing"],
    [{ status: "failed" }, "couldn't start"],
  ];
  for (const [change, words, now = "2026-03-03T16:00:00"] of cases) {
    expect(rowStatus(itemOf(change), now, t)).toBe(words);
  }
});

test("a session's place and time read as parts of a sentence", () => {
  const place = (change: Partial<SessionItem>) => placePhrase(itemOf({ device: "Atlas", ...change }), t);
  expect(place({})).toBe("a terminal on Atlas");
  expect(place({ surface: "desktop", agent: "codex", device: null })).toBe("the Codex app");
  expect(place({ surface: "cloud" })).toBe("Claude Code on the web");
  expect(longWhen("2026-03-03T14:05:00", "2026-03-03T23:59:00", t)).toBe("14:05");
  expect(longWhen("2026-03-03T14:05:00", "2026-03-04T00:00:00", t)).toBe("Tue 3 Mar, 14:05");
});

test("a session's pane says in a sentence how it stands", () => {
  const live = { status: "running" } as const;
  const waits = { ...live, awaitedSince: "2026-03-03T09:12:00" } as const;
  const starting = { status: "starting" } as const;
  const changes = { at: "2026-03-03T15:10:00", answers: true };
  const finished = { finishedAt: "2026-03-02T14:05:00" };
  const cases: [Partial<SessionItem>, string][] = [
    [{ ...live, attention: { kind: "question", text: "Blue or red?" } }, "Blue or red?"],
    [{ ...waits, off: atlas }, "Atlas isn't online (seen 2 h ago)"],
    [{ ...waits, asksTrust: true }, "Claude Code is asking whether you trust this folder"],
    [waits, "Claude Code hasn't checked in yet. It may be waiting for you in its terminal."],
    [{ ...waits, surface: "desktop" }, "Opened in the Claude app. Send the first message there to start."],
    [{ ...starting, surface: "desktop", agent: "codex" }, "Send the prepared first message in the Codex app"],
    [{ ...starting, surface: "cloud" }, "Sending to Claude Code on the web since 09:12"],
    [starting, "Starting Claude Code since 09:12"],
    [{ ...live, changes }, "Claude Code is working with your answers since 15:10"],
    [live, "Running in Claude Code since 09:12"],
    [{ ...live, surface: "desktop", device: "Atlas" }, "Running in the Claude app on Atlas since 09:12"],
    [{ ...finished, outcome: "blocked" }, "Claude Code got stuck at Mon 2 Mar, 14:05 · needs you"],
    [{ ...finished, status: "done" }, "Done · Claude Code finished at Mon 2 Mar, 14:05"],
    [{ status: "done" }, "Done"],
    [{ status: "failed" }, "Couldn't start: unknown error"],
  ];
  for (const [change, words] of cases) {
    expect(statusSentence(itemOf(change), "2026-03-03T16:00:00", t)).toMatch(words);
  }
});

test("a session's length is told in the largest units that matter", () => {
  const cases: [seconds: number, words: string][] = [
    [29, "under a minute"],
    [30, "1 min"],
    [59 * 60, "59 min"],
    [3600, "1 h"],
    [3660, "1 h 1 min"],
    [25 * 3600, "1 d 1 h"],
  ];
  const lasting = (seconds: number) => {
    const end = new Date(new Date("2026-03-03T09:12:00").getTime() + seconds * 1000);
    return itemOf({ finishedAt: toStamp(end) });
  };
  for (const [seconds, words] of cases) expect(durationText(lasting(seconds), "", t)).toBe(words);
  expect(durationText(itemOf({ status: "running" }), "2026-03-03T09:22:00", t)).toBe("10 min");
  expect(durationText(itemOf({ status: "running", off: atlas }), "2026-03-03T09:22:00", t)).toBe("5 min");
  expect(durationText(itemOf({ status: "failed", endedAt: "2026-03-03T09:22:00" }), "", t)).toBeNull();
});
