import { cookies } from "next/headers.js";
import { agentsSignIn, authState } from "../../account/connection.ts";
import { cloudMcpUrl } from "../../account/service.ts";
import { mcpLinks } from "../../agents/mcp-links.ts";
import { localTools } from "../../agents/tools.ts";
import { deviceConfig } from "../../device/config.ts";
import { AGENTS, CONNECT_CARD_COOKIE } from "../../domain/agents.ts";
import type { Agent } from "../../domain/types.ts";
import { mcpUrl } from "../../process/address.ts";
import { MODE } from "../../process/mode.ts";
import { processWide } from "../../process/process-wide.ts";
import { store } from "../../store/facade.ts";

/** This computer's agents that could use the account and don't: it is offered once. */
export async function agentsToConnect(): Promise<Agent[]> {
  if (MODE !== "desktop" || !(await agentsSignIn())) return [];
  const { importOffered, cloudConnectOffered } = deviceConfig();
  if (!importOffered || cloudConnectOffered) return [];
  const [tools, links] = [localTools(), mcpLinks(mcpUrl(), true)];
  return AGENTS.filter((agent) => tools[agent].cli && links[agent] !== "cloud");
}

const HOUR = 60 * 60_000;

/** The accounts that had an agent within the hour: every refresh of a page would ask for theirs. */
const withAgents = processWide("accounts-with-agents", () => ({ since: 0, ids: new Set<string>() }));

/** The endpoint that the browser's user is told about until an agent is connected; null when that is no news. */
export async function endpointToConnect(): Promise<string | null> {
  if (MODE !== "web" || (await cookies()).has(CONNECT_CARD_COOKIE)) return null;
  const account = (await authState())!.user.id;
  if (Date.now() - withAgents.since > HOUR) Object.assign(withAgents, { since: Date.now(), ids: new Set() });
  if (withAgents.ids.has(account)) return null;
  const agents = await store.listConnectedAgents().catch(() => null);
  if (agents?.length) withAgents.ids.add(account);
  return agents?.length === 0 ? cloudMcpUrl() : null;
}
