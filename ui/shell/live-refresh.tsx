"use client";

import { useOffline } from "next/offline";
import { type RefObject, useEffect, useLayoutEffect, useRef } from "react";
import { nowStamp } from "../../server/domain/dates.ts";
import { showPlan } from "../actions.ts";
import { useAction } from "./action.ts";
import { desktop } from "./bridge.ts";
import { listen, useVanish } from "./events.ts";
import { keepTextsOf, noteSilence, sendAgain } from "./kept-text.ts";
import { closeMenus } from "./layers.ts";
import { publishLaunchState } from "./live-state.ts";
import { isDragging } from "./pointer-drag.ts";
import { loadPageMeant, useQuietRefresh, useRefresh } from "./refresh.ts";
import { toast } from "./ui.tsx";

type Props = {
  /** The state's version from before the page's data was read. */
  version?: string;
  /** The plan that the page's data is of. */
  plan?: string;
  /** Whose plan that is. */
  owner?: string;
  /** The server still looks through this computer, which gives no new version. */
  isLooking?: boolean;
  every?: number;
  /** For a page without a version: its first look at the state brings its data up to date. */
  refreshOnMount?: boolean;
  /** For a task note: the desktop tells when its task has another version. */
  taskNoteVersion?: string;
};

const LONGEST_LOOK = 120_000;

const isVisible = () => document.visibilityState === "visible";

/** At midnight the plan stays as it is, but other tasks are today's; and each hour less of the day is left to plan. */
const asOfNow = (version: unknown) => `${version} ${nowStamp().slice(0, 13)}`;

/**
 * Keeps the page's data current while other windows, agents and computers change the plan. Draws nothing. For another
 * owner's plan the window loads anew: it remembers much by numbers that are something else there.
 */
export function LiveRefresh({
  version,
  plan,
  owner,
  isLooking = false,
  every = 4000,
  refreshOnMount = false,
  taskNoteVersion,
}: Props) {
  const refresh = useRefresh();
  const refreshQuietly = useQuietRefresh();
  const { run } = useAction();
  const shown = useRef<string>(undefined);
  const isSameOwner = owner === undefined || keepTextsOf(owner);
  useLayoutEffect(() => {
    // What the window still sends as it goes is of the plan before, and refused.
    if (!isSameOwner) return location.reload();
    showPlan(plan);
    // Before the next one is told: a choice that a menu hands over as it closes is of this plan.
    return closeMenus;
  }, [plan, isSameOwner]);
  useEffect(() => {
    // An action has the page read its data again by itself: that needn't be repeated.
    if (version) shown.current = asOfNow(version);
  }, [version]);
  useEffect(() => {
    const onNoteVersion = desktop()?.onTaskNoteVersion;
    if (taskNoteVersion && onNoteVersion) {
      return onNoteVersion((version) => {
        if (version !== taskNoteVersion) refresh();
      });
    }
    // A page that was opened unseen may be old when somebody comes to look at it.
    const poll = poller(shown, refresh, refreshOnMount || !isVisible(), owner, () => sendAgain(run));
    poll();
    const timer = setInterval(poll, every);
    const stopListening = listen("tavrenly:poll-state", poll);
    document.addEventListener("visibilitychange", poll);
    return () => {
      clearInterval(timer);
      stopListening();
      document.removeEventListener("visibilitychange", poll);
    };
  }, [refresh, every, refreshOnMount, taskNoteVersion, owner, run]);
  useVanish((isPageGone) => isPageGone && sendAgain(run));
  useEffect(() => {
    if (!isLooking) return;
    const timer = setInterval(() => isVisible() && refreshQuietly(), every);
    const giveUp = setTimeout(() => clearInterval(timer), LONGEST_LOOK);
    return () => {
      clearInterval(timer);
      clearTimeout(giveUp);
    };
  }, [refreshQuietly, every, isLooking]);
  useWordOfWaiting();
  return null;
}

/** The framework keeps a page that was asked for until the server answers. Meanwhile a click seems to do nothing. */
function useWordOfWaiting() {
  const waits = useOffline();
  useEffect(() => {
    if (!waits) return;
    // A computer that loses its network still has its own server: the framework finds that out at once.
    const timer = setTimeout(
      () => toast("Tavrenly doesn't answer. The page opens once it does.", "error"),
      500,
    );
    return () => clearTimeout(timer);
  }, [waits]);
}

/** Asks for the state, one request at a time: whatever asks meanwhile leads to one more. */
function poller(
  shown: RefObject<string | undefined>,
  refresh: () => void,
  refreshAtFirst: boolean,
  owner: string | undefined,
  onAnswer: () => void,
) {
  let asking = false;
  let again = false;
  return async function poll(): Promise<void> {
    if (!isVisible()) return;
    if (asking) {
      again = true;
      return;
    }
    asking = true;
    const before = shown.current;
    try {
      const headers = { "x-tavrenly-zone": Intl.DateTimeFormat().resolvedOptions().timeZone };
      const response = await fetch("/api/state", { cache: "no-store", headers });
      // Whoever answers for the planner while it is away knows of no plan.
      if (response.status >= 502) throw response;
      const answer = await response.json();
      // At once, or a click would first lead to a page of the next owner beside what is kept for this one.
      if (owner && (answer?.owner ?? null) !== owner) return loadPageMeant();
      publishLaunchState(answer);
      onAnswer();
      let now = asOfNow(answer?.version);
      // Another week would come to lie where the user is about to drop something.
      if (isDragging() && before?.startsWith(`${answer?.version} `)) now = before;
      if (now !== before) {
        if (before || refreshAtFirst) refresh();
        shown.current = now;
      }
    } catch {
      // The next poll asks again.
      noteSilence();
    }
    asking = false;
    if (again) {
      again = false;
      poll();
    }
  };
}
