import { useSyncExternalStore } from "react";
import { toDateTimeStr } from "../../server/domain/dates.ts";

/** A computer that wakes up goes on with its timers where they stopped: one of a minute could be that late. */
const EVERY = 1_000;

const watchers = new Set<() => void>();
let clock: ReturnType<typeof setInterval> | undefined;

function tick() {
  for (const tell of watchers) tell();
}

function watch(tell: () => void) {
  watchers.add(tell);
  clock ??= setInterval(tick, EVERY);
  return () => {
    watchers.delete(tell);
    if (watchers.size > 0) return;
    clearInterval(clock);
    clock = undefined;
  };
}

const minuteNow = () => toDateTimeStr(new Date());

/**
 * The time as YYYY-MM-DDTHH:MM, for words that it changes. All that show such words share one timer, and are drawn again
 * once a minute: each row or value asks for itself, so that a long list isn't.
 */
export const useMinute = (): string => useSyncExternalStore(watch, minuteNow, minuteNow);
