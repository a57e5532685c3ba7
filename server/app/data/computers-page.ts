import { mcpLinks } from "../../agents/mcp-links.ts";
import { thisDevice } from "../../agents/this-device.ts";
import type { Agent, AgentTools, Device, Outcome, Session } from "../../domain/types.ts";
import { mcpUrl } from "../../process/address.ts";
import { store } from "../../store/facade.ts";

/** A session that runs on the computer or waits for the user, with its task's key and title while there is one. */
export type SessionBrief = Pick<Session, "id" | "status" | "agent" | "surface" | "startedAt"> & {
  key: string | null;
  title: string | null;
  /** Of its newest report. */
  outcome: Outcome | null;
};

export type Computer = Pick<Device, "id" | "name" | "platform" | "appVersion" | "checkedAt"> & {
  agents: Record<Agent, Omit<AgentTools, "models">>;
  sessions: SessionBrief[];
  /** How many sessions there are besides. */
  more: number;
  mcpUrl: string;
  /** When the page was made, in milliseconds. */
  now: number;
};

const SHOWN = 6;

/** This computer with its agents and their sessions. */
export async function computersPage(): Promise<Computer> {
  const [device, live] = await Promise.all([
    thisDevice(),
    store.listSessions({ status: ["starting", "running", "finished"] }),
  ]);
  const shown = live.sort(finishedFirst).slice(0, SHOWN);
  const [tasks, reports] = await Promise.all([
    Promise.all(shown.map(({ taskId }) => store.getTask(taskId))),
    store.reportBriefs(shown.filter(({ status }) => status === "finished").map(({ id }) => id)),
  ]);
  // The last look may be older than the token.
  const links = mcpLinks(mcpUrl(), false);
  const toolsOf = (agent: Agent) => {
    const { models: _, ...tools } = device.agents[agent];
    return { ...tools, mcp: links[agent] };
  };
  const { id, name, platform, appVersion, checkedAt } = device;
  return {
    ...{ id, name, platform, appVersion, checkedAt },
    agents: { claude: toolsOf("claude"), codex: toolsOf("codex") },
    sessions: shown.map(({ id, status, agent, surface, startedAt }, index) => ({
      ...{ id, status, agent, surface, startedAt },
      key: tasks[index]?.key ?? null,
      title: tasks[index]?.title ?? null,
      outcome: reports.get(id)?.outcome ?? null,
    })),
    more: live.length - shown.length,
    mcpUrl: mcpUrl(),
    now: Date.now(),
  };
}

function finishedFirst(one: Session, other: Session): number {
  const waits = ({ status }: Session) => Number(status === "finished");
  return waits(other) - waits(one) || (one.startedAt < other.startedAt ? -1 : 1);
}
