"use client";

import { useRouter } from "next/navigation";
import { useEffect } from "react";
import { todayStr } from "../../server/domain/dates.ts";
import "./bridge.ts";
import { listen } from "./events.ts";
import { publishLaunchState } from "./launch-state.ts";

type Props = {
  every?: number;
  /** The page was drawn before anybody looked at the state. */
  refreshOnMount?: boolean;
  /** For a task note: the desktop tells when its task has another version. */
  taskNoteVersion?: string;
};

const isVisible = () => document.visibilityState === "visible";

/** Keeps the page's data current while other windows, agents and computers change the plan. Draws nothing. */
export function LiveRefresh({ every = 4000, refreshOnMount = false, taskNoteVersion }: Props) {
  const { refresh } = useRouter();
  useEffect(() => {
    const onNoteVersion = globalThis.tavrenlyDesktop?.onTaskNoteVersion;
    if (taskNoteVersion && onNoteVersion) {
      return onNoteVersion((version) => {
        if (version !== taskNoteVersion) refresh();
      });
    }
    // A page that was opened unseen may be old when somebody comes to look at it.
    const poll = poller(refresh, refreshOnMount || !isVisible());
    poll();
    const timer = setInterval(poll, every);
    const stopListening = listen("tavrenly:poll-state", poll);
    document.addEventListener("visibilitychange", poll);
    return () => {
      clearInterval(timer);
      stopListening();
      document.removeEventListener("visibilitychange", poll);
    };
  }, [refresh, every, refreshOnMount, taskNoteVersion]);
  return null;
}

/** Asks for the state, one request at a time: whatever asks meanwhile leads to one more. */
function poller(refresh: () => void, refreshAtFirst: boolean): () => void {
  let seen: { version: unknown; day: string } | undefined;
  let asking = false;
  let again = false;
  return async function poll(): Promise<void> {
    if (!isVisible()) return;
    if (asking) {
      again = true;
      return;
    }
    asking = true;
    try {
      const answer = await (await fetch("/api/state", { cache: "no-store" })).json();
      publishLaunchState(answer);
      // At midnight the plan stays as it is, but other tasks are today's.
      const now = { version: answer?.version, day: todayStr() };
      if (seen ? seen.version !== now.version || seen.day !== now.day : refreshAtFirst) refresh();
      seen = now;
    } catch {
      // The next poll asks again.
    }
    asking = false;
    if (again) {
      again = false;
      poll();
    }
  };
}
