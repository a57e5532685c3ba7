"use client";

import { createContext, type ReactNode, use, useRef, useState, useSyncExternalStore } from "react";
import { nowStamp } from "../../server/domain/dates.ts";

type DrawnAt = {
  /** In milliseconds. */
  time: number;
  /** The same as a stamp, where the server is. */
  now: string;
};

const Drawn = createContext<DrawnAt>({ time: 0, now: "1970-01-01T00:00:00" });

/** When the server drew the page: the window begins with the same words, and then goes by its own clock. */
export function ClockProvider({ children, ...drawnAt }: DrawnAt & { children: ReactNode }) {
  // A later refresh has a later time, for which all that tells the time would be drawn again.
  const [first] = useState(drawnAt);
  return <Drawn value={first}>{children}</Drawn>;
}

/** Divides a minute. A computer that wakes up goes on with its timers where they stopped: so late is the clock then. */
const STEP = 5_000;

const watchers = new Set<() => void>();
let timer: ReturnType<typeof setTimeout> | undefined;

function wait() {
  timer = setTimeout(
    () => {
      wait();
      for (const tell of watchers) tell();
    },
    STEP - (Date.now() % STEP),
  );
}

function watch(tell: () => void) {
  if (watchers.size === 0) wait();
  watchers.add(tell);
  return () => {
    watchers.delete(tell);
    if (watchers.size === 0) clearTimeout(timer);
  };
}

/** The time in milliseconds, read anew every `period`: some multiple of five seconds. */
export function useClock(period = 15_000): number {
  const { time } = use(Drawn);
  const read = useRef(0);
  const turnOf = (moment: number) => Math.floor(moment / period);
  return useSyncExternalStore(
    watch,
    () => {
      const now = Date.now();
      if (turnOf(now) !== turnOf(read.current)) read.current = now;
      return read.current;
    },
    () => time,
  );
}

function useStamp(cut: (stamp: string) => string): string {
  const { now } = use(Drawn);
  return useSyncExternalStore(
    watch,
    () => cut(nowStamp()),
    () => cut(now),
  );
}

const toMinute = (stamp: string) => stamp.slice(0, 16);

const toHalfMinute = (stamp: string) => `${toMinute(stamp)}:${stamp.slice(17) < "30" ? "00" : "30"}`;

/**
 * The time as YYYY-MM-DDTHH:MM. Whoever asks is drawn again every minute: of a long list each row's deadline does,
 * not the list.
 */
export const useNow = () => useStamp(toMinute);

/** The time as a stamp that goes on every half minute, for what lasts or is late by a minute or two. */
export const useNowStamp = () => useStamp(toHalfMinute);
