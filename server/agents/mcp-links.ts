import { cloudMcpUrl } from "../account/service.ts";
import { deviceConfig } from "../device/config.ts";
import { MCP_NAME, OLD_MCP_NAME } from "../domain/agents.ts";
import { recordOf } from "../domain/json.ts";
import type { Agent, McpLink } from "../domain/types.ts";
import { claudeConfig } from "./config-files.ts";
import { codexConfigFile, textIn } from "./places.ts";

/** What Claude Code's configuration says of an MCP server; null when nothing. */
export function claudeMcpEntry(name: string): Record<string, unknown> | null {
  return recordOf(recordOf(claudeConfig()?.mcpServers)?.[name]);
}

/** The lines of Codex's configuration that set up an MCP server, with its sub-tables; null without any. */
export function codexMcpTable(name: string): string | null {
  const lines = textIn(codexConfigFile())?.split("\n") ?? [];
  const start = lines.findIndex((line) => line.startsWith(`[mcp_servers.${name}]`));
  if (start < 0) return null;
  const isNext = (line: string) => line.startsWith("[") && !line.startsWith(`[mcp_servers.${name}.`);
  const next = lines.findIndex((line, index) => index > start && isNext(line));
  return lines.slice(start, next < 0 ? undefined : next).join("\n");
}

/** Where an agent's entry leads, and whether the owner's token is with it. */
type Entry = { url: unknown; hasToken: boolean };

/** How each agent's own configuration reaches the planner at `address`, or in the cloud while that is in use. */
export function mcpLinks(address: string, cloud: boolean): Record<Agent, McpLink> {
  const { ownerToken } = deviceConfig();
  const claude = (name: string): Entry | null => {
    const entry = claudeMcpEntry(name);
    const authorization = recordOf(entry?.headers)?.Authorization;
    return entry && { url: entry.url, hasToken: authorization === `Bearer ${ownerToken}` };
  };
  const codex = (name: string): Entry | null => {
    const table = codexMcpTable(name);
    if (table === null) return null;
    const [, , url] = /^[ \t]*url[ \t]*=[ \t]*(["'])(.*?)\1/m.exec(table) ?? [];
    return { url, hasToken: table.includes(ownerToken) };
  };
  const linkOf = (entryOf: (name: string) => Entry | null): McpLink => {
    const reaches = ({ url, hasToken }: Entry) => url === address && hasToken;
    const entry = entryOf(MCP_NAME);
    if (entry?.url === cloudMcpUrl()) return cloud ? "cloud" : "elsewhere";
    if (entry) return reaches(entry) ? "connected" : "elsewhere";
    const old = entryOf(OLD_MCP_NAME);
    if (old) return reaches(old) ? "old" : "elsewhere";
    return "missing";
  };
  return { claude: linkOf(claude), codex: linkOf(codex) };
}
