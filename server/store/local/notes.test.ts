import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { publishNoteDisplays } from "../../device/note-displays.ts";
import { freshStart } from "../fresh-start.testing.ts";
import { db } from "./db.ts";
import {
  createTaskNoteRequest,
  getTaskNoteDisplays,
  listTaskNoteRequests,
  saveTaskNoteDisplays,
  settleTaskNoteRequest,
} from "./notes.ts";
import { createTask } from "./tasks.ts";

const MINUTE = 60_000;
let ask: () => ReturnType<typeof createTaskNoteRequest>;

beforeEach(() => {
  vi.useFakeTimers({ now: new Date("2026-03-06T10:00:00Z"), toFake: ["Date"] });
  freshStart();
  const { id: taskId, createdAt: taskCreatedAt } = createTask({ title: "Task" });
  ask = () => createTaskNoteRequest({ deviceId: "x", taskId, taskCreatedAt, displayId: "1", remember: true });
});

afterEach(() => {
  vi.useRealTimers();
});

const stored = () => db().all("SELECT id FROM task_note_requests").length;
const wait = (minutes: number) => vi.setSystemTime(Date.now() + minutes * MINUTE);

test("a request moves on once from each status", () => {
  const request = ask();
  expect(request).toMatchObject({
    deviceId: "",
    remember: true,
    status: "pending",
    requestedAt: "2026-03-06T10:00:00.000Z",
    expiresAt: "2026-03-06T10:02:00.000Z",
    note: null,
  });
  const hand = () => settleTaskNoteRequest(request.id, "pending", "dispatched");
  expect([hand(), hand()]).toEqual([true, false]);
  settleTaskNoteRequest(request.id, "dispatched", "failed", "x".repeat(600));
  expect(listTaskNoteRequests("")).toEqual([{ ...request, status: "failed", note: "x".repeat(500) }]);
  wait(11);
  expect(listTaskNoteRequests("")).toEqual([]);
});

test("at most 24 requests wait, and a refused one undoes the purge of old ones", () => {
  const { id: old } = ask();
  settleTaskNoteRequest(old, "pending", "failed");
  for (let waiting = 0; waiting < 24; waiting++) ask();
  const dayAgo = new Date(Date.now() - 24 * 60 * MINUTE - 1).toISOString();
  db().run("UPDATE task_note_requests SET expires_at = ? WHERE id = ?", dayAgo, old);
  expect(ask).toThrow("Too many notes are waiting to be opened. Wait for the desktop app.");
  expect(stored()).toBe(25);

  wait(2);
  ask();
  expect(stored()).toBe(25);
  expect(listTaskNoteRequests("")).toHaveLength(25);
});

test("the displays are those that the desktop app reported for this plan", () => {
  const displays = { displays: [], defaultDisplay: null, updatedAt: "2026-03-06T10:00:00Z" };
  saveTaskNoteDisplays("x", displays);
  expect(getTaskNoteDisplays("y")).toEqual(displays);
  publishNoteDisplays("a-user", displays);
  expect(getTaskNoteDisplays("y")).toBeNull();
});
