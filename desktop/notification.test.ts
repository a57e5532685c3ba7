/*
 * Plays both orders in which one click can reach the notification itself and the activation
 * listener, and checks that just one callback runs for it.
 */
import { EventEmitter } from "node:events";
import { expect, onTestFinished, test, vi } from "vitest";
import { onEarlierNotification, showNotification } from "./notification.ts";
import type { Desktop } from "./state.ts";

test("a click on a notification does one thing, whoever hears of it first", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const shown: EventEmitter[] = [];
  let activate = () => {};
  class Notification extends EventEmitter {
    static isSupported = () => true;
    static handleActivation(listener: () => void) {
      activate = listener;
    }
    show = () => shown.push(this);
  }
  const desktop = {
    ...{ shell: { Notification }, platform: "win32", files: { scripts: "" } },
    ...{ notifications: new Set(), notificationClickedAt: -Infinity },
  } as unknown as Desktop;
  const done: string[] = [];
  onEarlierNotification(desktop, () => done.push("earlier"));
  for (const title of ["one", "two"]) showNotification(desktop, { title, body: "" }, () => done.push(title));
  // A second is well past the 200 milliseconds that the activation listener waits, so each click
  // is decided before the next begins.
  const click = (...heard: (() => void)[]) => {
    for (const hear of heard) hear();
    vi.advanceTimersByTime(1_000);
  };
  click(activate, () => shown[0]!.emit("click"));
  click(() => shown[1]!.emit("click"), activate);
  // No notification of this run hears a click here, so the callback for earlier ones has to act.
  click(activate);
  expect(done).toEqual(["one", "two", "earlier"]);
});
