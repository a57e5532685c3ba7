import { AGENT_LABEL, AGENTS, APP_LABEL, mcpReaches } from "../../server/domain/agents.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type { Agent, Device, Project, Surface } from "../../server/domain/types.ts";

/* What an area's panel tells of a computer. */

type Start = { agent: Agent; runIn: Surface; label: string; hint?: string };

/** Where a task can be done on the computer. */
export function startsOn(computer: Device, t: Translator): Start[] {
  return AGENTS.flatMap((agent) => {
    const { cli, app, mcp } = computer.agents[agent];
    const starts: Start[] = [];
    if (cli) starts.push({ agent, runIn: "terminal", label: AGENT_LABEL[agent] });
    if (app) {
      const hint = mcpReaches(mcp) ? undefined : t("Not connected");
      starts.push({ agent, runIn: "desktop", label: t(APP_LABEL[agent]), hint });
    }
    return starts;
  });
}

/** What there is to know about the computer before anything is started on it. */
export function computerNote(computer: Device, local: boolean, t: Translator): string | null {
  if (!computer.checkedAt) return t("Agents not checked yet");
  if (startsOn(computer, t).length === 0) return t("No agents found");
  return !local && computer.remoteStart === "off" ? t("Refuses starts from other computers") : null;
}

/** The projects that are bound to the computer, worked on there or have a folder on it. */
export const projectsOn = (computer: Device, local: boolean, projects: readonly Project[]): Project[] =>
  projects.filter(
    ({ id, deviceId, folder }) =>
      (computer.id !== "" && computer.id === deviceId) ||
      computer.otherSessions.some(({ projectId }) => projectId === id) ||
      (local && folder !== null),
  );
