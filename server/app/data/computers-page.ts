import { agentsSignIn, computerAccessProblem, usesCloud } from "../../account/connection.ts";
import { cloudMcpUrl } from "../../account/service.ts";
import { mcpLinks } from "../../agents/mcp-links.ts";
import { thisDevice } from "../../agents/this-device.ts";
import { forAgents } from "../../domain/agents.ts";
import { computerNeeded } from "../../domain/computers.ts";
import type { Agent, AgentTools, Device, Outcome, Session } from "../../domain/types.ts";
import { mcpUrl } from "../../process/address.ts";
import { MODE } from "../../process/mode.ts";
import { store } from "../../store/facade.ts";
import { pagePlan } from "./page-plan.ts";

/** A session that runs on the computer or waits for the user, with its task's key and title while there is one. */
export type SessionBrief = Pick<Session, "id" | "status" | "agent" | "surface" | "startedAt"> & {
  key: string | null;
  title: string | null;
  /** Of its newest report. */
  outcome: Outcome | null;
  /** Its agent rests with its computer. */
  isOff: boolean;
};

export type Computer = Omit<Device, "agents" | "createdAt" | "revokedAt" | "otherSessions"> & {
  agents: Record<Agent, Omit<AgentTools, "models">>;
  sessions: SessionBrief[];
  /** How many sessions there are besides. */
  more: number;
};

/** An MCP endpoint of the planner. `cloud`: agents sign in to the account there, else they bring this computer's token. */
export type Endpoint = { url: string; cloud: boolean };

export type ComputersPage = {
  /** This one first, then the default one. */
  computers: Computer[];
  /** The empty text without an account. Null while this computer isn't among them. */
  hereId: string | null;
  account: boolean;
  /** The account doesn't know this computer yet, but soon will. */
  registering: boolean;
  /** Why the account can't have this computer. */
  problem: string | null;
  /** Whether agents sign in to the hosted planner, and so stay connected when a computer is signed out. */
  agentsSignIn: boolean;
  /** Where this computer connects its agents; null in web mode. */
  endpoint: Endpoint | null;
  /** When the page was made, in milliseconds. */
  now: number;
};

const SHOWN = 6;

/** The user's computers with their agents and those agents' sessions. */
export async function computersPage(): Promise<ComputersPage> {
  const [account, cloud, listed, live] = await Promise.all([
    usesCloud(),
    agentsSignIn(),
    pagePlan.devices(),
    store.listSessions({ status: ["starting", "running", "finished"] }),
  ]);
  const own = MODE === "desktop" ? await thisDevice(listed) : null;
  const here = own && !own.revokedAt && (own.id || !account) ? own : null;
  const others = listed.filter(({ id, revokedAt }) => !revokedAt && id !== own?.id);
  const defaultFirst = others.sort((one, other) => Number(other.isDefault) - Number(one.isDefault));
  const devices = here ? [withLinks(here, account), ...defaultFirst] : defaultFirst;

  const sessionsOf = devices.map((device) =>
    live.filter(({ deviceId }) => !account || deviceId === device.id).sort(finishedFirst),
  );
  const briefOf = await briefsOf(sessionsOf.flatMap((sessions) => sessions.slice(0, SHOWN)));
  const isUnknown = own !== null && account && !own.id;
  const problem = isUnknown ? await computerAccessProblem() : null;
  return {
    computers: devices.map((device, index) => {
      const { createdAt: _, revokedAt: __, otherSessions: ___, ...shown } = device;
      const sessions = sessionsOf[index]!;
      return {
        ...shown,
        agents: forAgents((agent) => withoutModels(device.agents[agent])),
        sessions: sessions.slice(0, SHOWN).map(briefOf),
        more: Math.max(0, sessions.length - SHOWN),
      };
    }),
    hereId: here?.id ?? null,
    account,
    registering: isUnknown && !problem,
    problem,
    agentsSignIn: cloud,
    endpoint: own && { url: cloud ? cloudMcpUrl() : mcpUrl(), cloud },
    now: Date.now(),
  };
}

/** The last look at this computer's agents may be older than its token. */
function withLinks(device: Device, account: boolean): Device {
  const links = mcpLinks(mcpUrl(), account);
  return { ...device, agents: forAgents((agent) => ({ ...device.agents[agent], mcp: links[agent] })) };
}

const withoutModels = ({ models: _, ...tools }: AgentTools) => tools;

async function briefsOf(sessions: readonly Session[]): Promise<(session: Session) => SessionBrief> {
  const taskIds = [...new Set(sessions.map(({ taskId }) => taskId))];
  const finished = sessions.filter(({ status }) => status === "finished").map(({ id }) => id);
  const [off, tasks, reports] = await Promise.all([
    pagePlan.computersOff(),
    taskIds.length > 0 ? store.listTasks({ ids: taskIds }) : [],
    store.reportBriefs(finished),
  ]);
  const byId = new Map(tasks.map((task) => [task.id, task]));
  return ({ id, taskId, status, agent, surface, deviceId, startedAt }) => ({
    ...{ id, status, agent, surface, startedAt },
    key: byId.get(taskId)?.key ?? null,
    title: byId.get(taskId)?.title ?? null,
    outcome: reports.get(id)?.outcome ?? null,
    isOff: computerNeeded({ status, surface, deviceId }, off) !== null,
  });
}

function finishedFirst(one: Session, other: Session): number {
  const waits = ({ status }: Session) => Number(status === "finished");
  return waits(other) - waits(one) || (one.startedAt < other.startedAt ? -1 : 1);
}
