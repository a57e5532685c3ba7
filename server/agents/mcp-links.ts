import { cloudMcpUrl } from "../account/service.ts";
import { forAgents, MCP_NAME, OLD_MCP_NAME } from "../domain/agents.ts";
import type { Agent, McpLink } from "../domain/types.ts";
import { DRIVERS } from "./driver.ts";

/** How each agent's own configuration reaches the planner at `address`, or in the cloud while that is in use. */
export const mcpLinks = (address: string, cloud: boolean): Record<Agent, McpLink> =>
  forAgents((agent) => {
    const { mcpEntry } = DRIVERS[agent].settings;
    const entry = mcpEntry(MCP_NAME);
    if (entry?.url === cloudMcpUrl()) return cloud ? "cloud" : "elsewhere";
    const used = entry ?? mcpEntry(OLD_MCP_NAME);
    if (!used) return "missing";
    if (used.url !== address || !used.hasToken) return "elsewhere";
    return entry ? "connected" : "old";
  });
