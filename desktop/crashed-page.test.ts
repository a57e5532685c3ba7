/*
 * Checks with a fake clock and a plain emitter in place of a page when a crash leads to a reload.
 */
import { EventEmitter } from "node:events";
import { expect, onTestFinished, test, vi } from "vitest";
import { reloadAfterCrash } from "./crashed-page.ts";
import type { Contents } from "./shell.ts";

test("a page that crashes loads anew, but not twice within a minute", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const reload = vi.fn();
  const page = Object.assign(new EventEmitter(), { reload, isDestroyed: () => false });
  reloadAfterCrash(page as unknown as Contents);
  // The crashes come at 0, 59,000, 60,000 and 119,000 ms. The second and the fourth follow a
  // reload by 59,000 ms, which is too soon.
  const reloads = [0, 59_000, 1_000, 59_000].map((pause) => {
    vi.advanceTimersByTime(pause);
    page.emit("render-process-gone");
    vi.advanceTimersByTime(0);
    return reload.mock.calls.length;
  });
  expect(reloads).toEqual([1, 1, 2, 2]);
});
