import { agentsSignIn, usesCloud } from "../../account/connection.ts";
import { cloudMcpUrl } from "../../account/service.ts";
import { mcpLinks } from "../../agents/mcp-links.ts";
import { lastingOwnerToken } from "../../device/config.ts";
import type { Agent, ConnectedAgent, McpLink } from "../../domain/types.ts";
import { mcpUrl } from "../../process/address.ts";
import { MODE } from "../../process/mode.ts";
import { store } from "../../store/facade.ts";

/** How agents reach the planner. */
export type McpSettingsData = {
  /** The account's endpoint, or without one this computer's. */
  url: string;
  /** Agents sign in with the account. */
  cloud: boolean;
  /** The plan is the account's, also where agents use this computer's token because there is no hosted planner. */
  hasAccount: boolean;
  /** This computer's own endpoint, and the token that opens the whole plan. Null in web mode. */
  local: { url: string; token: string } | null;
  /** Those that the account let in; null without one. */
  agents: ConnectedAgent[] | null;
  /** What each agent's own configuration on this computer holds. Null in web mode. */
  links: Record<Agent, McpLink> | null;
};

export async function mcpSettings(): Promise<McpSettingsData> {
  const cloud = await agentsSignIn();
  const here = MODE === "desktop";
  return {
    url: cloud ? cloudMcpUrl() : mcpUrl(),
    cloud,
    hasAccount: await usesCloud(),
    local: here ? { url: mcpUrl(), token: lastingOwnerToken() } : null,
    agents: cloud ? await store.listConnectedAgents().catch(() => []) : null,
    links: here ? mcpLinks(mcpUrl(), cloud) : null,
  };
}
