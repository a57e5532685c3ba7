import { useEffect, useEffectEvent } from "react";
import type { Agent, Doer, EventOccurrence, Surface, TaskStatus } from "../../server/domain/types.ts";

/** What quick add starts with. */
export type AddDefaults = {
  mode?: "task" | "activity";
  areaId?: string;
  /** Null takes it back, where these are laid over others. */
  projectId?: string | null;
  relatedProjectId?: string;
  status?: TaskStatus;
  plannedDate?: string;
  /** Planned for the day on which it is created, whatever `plannedDate` says. */
  plannedToday?: true;
  /** The start of an activity, used when it falls on the planned day. */
  start?: string;
  agent?: Doer;
  runIn?: Surface;
  deviceId?: string;
};

/** What the run sheet is to start on another computer, or to go on with there. */
export type RunSheetRequest = { taskId: number } & (
  | {
      kind: "start";
      /** Null when the user is to pick. */
      agent: Agent | null;
      /** Null leaves it to the computer; without it the task's own choice counts. */
      surface?: Surface | null;
      /** The computer that the server suggests. */
      deviceId: string | null;
      pinned?: boolean;
      missingHere?: string[];
      /** A computer that didn't answer an earlier request. */
      avoid?: string;
    }
  | {
      kind: "resume" | "changes";
      sessionId: string;
      agent: Agent;
      from: Surface;
      to: "desktop" | null;
      deviceId: string | null;
      /** The changes or answers, as far as they are written. */
      text?: string;
    }
);

export type Toast = {
  text: string;
  kind: "info" | "error";
  /** What the user has written and nothing keeps any more. */
  words?: string;
};

/** The window events by which components that don't hold each other speak, and what each carries. */
type ShellEvents = {
  /** Opens quick add. Without defaults it takes those of the page. */
  "ombrisk:new": AddDefaults | undefined;
  "ombrisk:activity": EventOccurrence;
  "ombrisk:toast": Toast;
  "ombrisk:menu": undefined;
  "ombrisk:palette": undefined;
  /** An area's id. */
  "ombrisk:area-details": string;
  /** The sidebar, the theme and the task list's display each follow their stored choice. */
  "tavrenly:sidebar": undefined;
  "tavrenly:theme": undefined;
  "tavrenly:task-display": undefined;
  "tavrenly:poll-state": undefined;
  "tavrenly:remote-start": RunSheetRequest;
};

type Name = keyof ShellEvents;
type Detail<N extends Name> = undefined extends ShellEvents[N]
  ? [detail?: ShellEvents[N]]
  : [detail: ShellEvents[N]];

export function send<N extends Name>(name: N, ...[detail]: Detail<N>): void {
  window.dispatchEvent(new CustomEvent(name, { detail }));
}

/** Gives back what ends it. */
export function listen<N extends Name>(name: N, hear: (detail: ShellEvents[N]) => void): () => void {
  // A plain event has no detail, one sent without a detail carries null.
  const heard = (event: Event) => hear((event as CustomEvent).detail ?? undefined);
  window.addEventListener(name, heard);
  return () => window.removeEventListener(name, heard);
}

/** Hears every key that is pressed in the window, unless something keeps it to itself. */
export function useKeyDown(onKeyDown: (event: KeyboardEvent) => void): void {
  const hear = useEffectEvent(onKeyDown);
  useEffect(() => {
    const heard = (event: KeyboardEvent) => hear(event);
    window.addEventListener("keydown", heard);
    return () => window.removeEventListener("keydown", heard);
  }, []);
}

/** For what can't wait once the part that calls this is taken away, or its page goes: nothing more is drawn then. */
export function useVanish(onVanish: (isPageGone: boolean) => void): void {
  const vanish = useEffectEvent(onVanish);
  useEffect(() => {
    const onGone = () => vanish(true);
    window.addEventListener("pagehide", onGone);
    return () => {
      window.removeEventListener("pagehide", onGone);
      vanish(false);
    };
  }, []);
}

export function useShellEvent<N extends Name>(name: N, onEvent: (detail: ShellEvents[N]) => void): void {
  const hear = useEffectEvent(onEvent);
  useEffect(() => listen(name, (detail) => hear(detail)), [name]);
}
