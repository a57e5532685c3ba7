import { readFileSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { parseArgs } from "node:util";

/** `claude mcp add` and `claude mcp remove`, for the MCP servers that the user has everywhere. */
export function changeServers(args: string[]): void {
  const text = { type: "string" } as const;
  const { values, positionals } = parseArgs({
    args,
    allowPositionals: true,
    options: { transport: text, scope: text, header: text },
  });
  const [change, name = "", url] = positionals;
  if (values.scope !== "user" || (change !== "add" && change !== "remove")) return;

  const file = join(process.env.CLAUDE_CONFIG_DIR || homedir(), ".claude.json");
  const config = readConfig(file);
  const servers = { ...config.mcpServers };
  if (name in servers === (change === "add")) {
    console.error(change === "add" ? `MCP server ${name} already exists` : `No MCP server named ${name}`);
    process.exitCode = 1;
    return;
  }
  if (change === "remove") delete servers[name];
  else {
    const [, header, value] = /^(.+?): (.+)$/.exec(values.header ?? "") ?? [];
    servers[name] = { type: values.transport, url, ...(header && { headers: { [header]: value } }) };
  }
  writeFileSync(file, JSON.stringify({ ...config, mcpServers: servers }, null, 2));
}

function readConfig(file: string): { mcpServers?: Record<string, unknown> } {
  try {
    return JSON.parse(readFileSync(file, "utf8"));
  } catch {
    return {};
  }
}
