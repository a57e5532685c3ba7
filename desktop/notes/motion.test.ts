/*
 * Steps through window motions with fake timers, using a recorded window in place of a real one.
 * It checks the course of a glide, its replacement by another, the cases that jump straight to the
 * end, and that no timer is left running.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ShellWindow } from "../shell.ts";
import { WindowRecord } from "./desktop.testing.ts";
import { createNoteMotion } from "./motion.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function movingWindow(ready = true) {
  const window = new WindowRecord({ x: 0, y: 0, width: 300, height: 200 });
  return { window, note: { window: window as unknown as ShellWindow, ready, reducedMotion: false } };
}

test("a window glides to its place, and a new motion begins where the old one was", () => {
  const { run, has } = createNoteMotion({ enabled: () => true });
  const { window, note } = movingWindow();
  const ends: string[] = [];
  run(note, { bounds: { x: 100 }, opacity: 0, delay: 50, onEnd: () => ends.push("first") });
  // The ticks at 16, 32 and 48 ms all come before the delay of 50 ms is over.
  vi.advanceTimersByTime(48);
  expect(window.bounds.x).toBe(0);
  // At 176 ms, 126 of the 240 ms have passed, so the share is 1 - 0.475 ** 3, about 0.89, and x is
  // about 89.
  vi.advanceTimersByTime(128);
  // More than half of the way in half of the time.
  expect(window.bounds.x).toBeGreaterThan(80);
  const between = window.opacity;
  // It names no bounds, so the window stays short of 100, and the replaced motion never calls its
  // onEnd.
  run(note, { opacity: 1, onEnd: () => ends.push("second") });
  vi.advanceTimersByTime(16);
  expect(window.opacity).toBeGreaterThan(between);
  expect(window.opacity).toBeLessThan(1);
  vi.advanceTimersByTime(300);
  expect([window.opacity, window.bounds.x < 100, ends, has(note)]).toEqual([1, true, ["second"], false]);
  expect(vi.getTimerCount()).toBe(0);
});

test("who wants no motion sees its end at once, and a window that closes ends its own", () => {
  let enabled = true;
  const { run } = createNoteMotion({ enabled: () => enabled });
  // True only if the window is in place and onEnd was called before run returned.
  const jumps = (note: ReturnType<typeof movingWindow>["note"], immediate = false) => {
    const onEnd = vi.fn();
    run(note, { bounds: { x: 100 }, immediate, onEnd });
    return note.window.getBounds().x === 100 && onEnd.mock.calls.length === 1;
  };
  const { note, window } = movingWindow();
  expect([jumps(movingWindow(false).note), jumps(movingWindow().note, true), jumps(note)]).toEqual([
    true,
    true,
    false,
  ]);
  // The window is destroyed before the first tick at 16 ms, which then drops the motion and stops
  // the timer.
  window.close();
  vi.advanceTimersByTime(16);
  expect(vi.getTimerCount()).toBe(0);
  enabled = false;
  expect(jumps(movingWindow().note)).toBe(true);
});
