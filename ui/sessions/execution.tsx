"use client";

import { createContext, type ReactNode, useContext, useEffect, useMemo } from "react";
import {
  AGENT_LABEL,
  APP_LABEL,
  canRun,
  knowsCloud,
  mcpReaches,
  noCloudText,
  SURFACES,
  surfaceOf,
} from "../../server/domain/agents.ts";
import { type ComputerOff, computerNeeded, deviceOnline } from "../../server/domain/computers.ts";
import type { FoundFolders } from "../../server/domain/found-work.ts";
import { deviceWithNeeds, missingOn } from "../../server/domain/needs.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type { Agent, Device, Session, Surface } from "../../server/domain/types.ts";
import { useTranslation } from "../shell/language.tsx";
import { useQuietRefresh } from "../shell/refresh.ts";

/** Where agents can work, as the frame around the page knows it. */
export type ExecutionContext = {
  /** The user's computers; on the desktop this one comes first. */
  devices: readonly Device[];
  /** This computer's id: the empty text without an account, null in web mode. */
  hereId: string | null;
  desktop: boolean;
  /** What was found on this computer, and where tasks without a folder get one. Null in web mode. */
  folders: (FoundFolders & { workspaces: string }) | null;
  /** The other computers that are off. */
  off: readonly ComputerOff[];
  /** An agent is at work on another computer, which may be off before it says anything. */
  isElsewhere: boolean;
  /** When this was read, in milliseconds. By then a computer was on or off: a page may stay open, a clock be wrong. */
  readAt: number;
};

const NOWHERE: ExecutionContext = {
  ...{ devices: [], hereId: null, desktop: false, folders: null },
  ...{ off: [], isElsewhere: false, readAt: 0 },
};

const Execution = createContext(NOWHERE);

/** When the page got what it knows of the computers, or last asked for it. */
const AskedAt = createContext({ time: 0 });

export function ExecutionProvider({ children, ...context }: ExecutionContext & { children: ReactNode }) {
  const { devices } = context;
  // biome-ignore lint/correctness/useExhaustiveDependencies: every answer brings another list
  const askedAt = useMemo(() => ({ time: Date.now() }), [devices]);
  return (
    <Execution value={context}>
      <AskedAt value={askedAt}>
        {children}
        {context.isElsewhere && <SignsOfLife />}
      </AskedAt>
    </Execution>
  );
}

function SignsOfLife() {
  useSignsOfLife();
  return null;
}

export const useExecution = () => useContext(Execution);

/** The user's computers besides this one. */
export function useOtherComputers(): Device[] {
  const { devices, hereId } = useExecution();
  return useMemo(() => devices.filter(({ id }) => id !== hereId), [devices, hereId]);
}

const MINUTE = 60_000;

/**
 * For whoever shows whether another computer is on: a sign of life changes nothing that pages follow, so meanwhile
 * the page reads its data again once they are a minute old.
 */
export function useSignsOfLife(isShown = true): void {
  const refresh = useQuietRefresh();
  const askedAt = useContext(AskedAt);
  const isWanted = useOtherComputers().length > 0 && isShown;
  useEffect(() => {
    if (!isWanted) return;
    let timer: ReturnType<typeof setTimeout>;
    const look = () => {
      clearTimeout(timer);
      if (document.visibilityState !== "visible") return;
      const left = askedAt.time + MINUTE - Date.now();
      if (left <= 0) {
        // Several may show it: one asks for all.
        askedAt.time = Date.now();
        refresh();
      }
      timer = setTimeout(look, left > 0 ? left : MINUTE);
    };
    look();
    document.addEventListener("visibilitychange", look);
    return () => {
      clearTimeout(timer);
      document.removeEventListener("visibilitychange", look);
    };
  }, [isWanted, askedAt, refresh]);
}

/** The other computer on which the session's agent would be at work, if that is off. */
export const useComputerOff = (session: Session): ComputerOff | null =>
  computerNeeded(session, useExecution().off);

type TaskDevice = {
  device: Device | null;
  /** Whether it is this one. */
  local: boolean;
};

/** The computer on which the agent of a task runs. `chosen` is the task's own, else its project's. */
export function taskDevice(
  { devices, hereId, desktop, readAt }: ExecutionContext,
  chosen: string | null,
  agent: Agent,
  needs: readonly string[] = [],
): TaskDevice {
  const sought = chosen ?? (desktop ? hereId : null);
  if (sought !== null) {
    const device = devices.find(({ id }) => id === sought) ?? null;
    return { device, local: desktop && device !== null && device.id === hereId };
  }
  const usual = devices.find(({ isDefault }) => isDefault) ?? null;
  const able = needs.length > 0 ? deviceWithNeeds(needs, agent, devices, usual?.id, null, readAt) : null;
  return { device: able ?? usual, local: false };
}

/** Where an agent can be told to work on a task: some versions of Codex know no cloud. */
export function useSurfaces() {
  const context = useExecution();
  return (agent: Agent, chosen: string | null, needs?: readonly string[]): Surface[] => {
    const tools = taskDevice(context, chosen, agent, needs).device?.agents[agent];
    return SURFACES.filter((surface) => surface !== "cloud" || knowsCloud(tools));
  };
}

export const useTaskDevice = (chosen: string | null, agent: Agent, needs?: readonly string[]): TaskDevice =>
  taskDevice(useExecution(), chosen, agent, needs);

/** Whether there is a choice of computers, or was one when the task got its own. */
export const useComputerChoice = (own: string | null): boolean =>
  useExecution().devices.filter(({ id }) => id !== "").length > 1 || own !== null;

export function deviceState(
  device: Device,
  { hereId, readAt }: Pick<ExecutionContext, "hereId" | "readAt">,
  t: Translator,
): string {
  if (device.id === hereId) return t("This computer");
  return deviceOnline(device, readAt) ? t("Online") : t("Offline");
}

/** What may keep the agent of a task from working as it is set up. */
export function executionIssues(
  context: ExecutionContext,
  chosen: string | null,
  agent: Agent,
  surface: Surface | null,
  needs: readonly string[],
  t: Translator,
): string[] {
  const { device } = taskDevice(context, chosen, agent, needs);
  if (!device) return chosen === null ? [] : [t("The chosen computer isn't available any more")];
  const { name, checkedAt, remoteStart } = device;
  const tools = checkedAt ? device.agents[agent] : null;
  const place = surfaceOf(surface, tools);
  if (place === "cloud") {
    return knowsCloud(tools) ? [] : [t.generated(noCloudText(agent))];
  }

  const issues: string[] = [];
  if (tools && !canRun(tools, place)) {
    const program = place === "desktop" ? APP_LABEL[agent] : AGENT_LABEL[agent];
    issues.push(t("{0} isn't installed on {1}", [t(program), name]));
  } else if (place === "desktop" && !mcpReaches(device.agents[agent].mcp)) {
    issues.push(t("{0} isn't connected to Tavrenly", [t(APP_LABEL[agent])]));
  }
  if (device.id !== context.hereId && remoteStart === "off") {
    issues.push(t("{0} refuses starts from other computers", [name]));
  }
  const missing = missingOn(needs, device, agent);
  if (missing.length > 0) issues.push(t("Not reported on {0}: {1}", [name, missing.join(", ")]));
  return issues;
}

export const useExecutionIssues = (
  chosen: string | null,
  agent: Agent,
  surface: Surface | null,
  needs: readonly string[] = [],
): string[] => executionIssues(useExecution(), chosen, agent, surface, needs, useTranslation());
