import { forAgents, MCP_NAME, OLD_MCP_NAME, TOOL_NAME } from "../domain/agents.ts";
import type { Agent, AgentExtras } from "../domain/types.ts";
import { type InFolder, listed, skillsIn } from "./config-files.ts";
import { DRIVERS } from "./driver.ts";

// What an agent brings to a session besides itself, read from its own files without running anything.

/** What a folder adds to the agents that work in it. */
export type FolderExtras = Omit<InFolder, "servers"> & { servers: Record<Agent, InFolder["servers"]> };

export function agentExtras(agent: Agent): AgentExtras {
  const { servers, extras, dir } = DRIVERS[agent].settings;
  const { plugins, hooks } = extras();
  return { mcp: listed(servers()), plugins: listed(plugins), skills: skillsIn(dir()), hooks: listed(hooks) };
}

export function folderExtras(folder: string): FolderExtras {
  const added = forAgents((agent) => DRIVERS[agent].settings.inFolder(folder));
  const all = Object.values(added);
  return {
    servers: forAgents((agent) => added[agent].servers),
    skills: all.reduce((count, { skills }) => count + skills, 0),
    hooks: listed(all.flatMap(({ hooks }) => hooks)),
    plugins: listed(all.flatMap(({ plugins }) => plugins)),
    instructions: all.flatMap(({ instructions }) => instructions),
  };
}

/** The MCP servers that each agent could be given in a folder, or anywhere. */
export const serverChoices = (
  folder: string | null,
  here = folder ? folderExtras(folder) : null,
): Record<Agent, string[]> =>
  forAgents((agent) => {
    const added = here?.servers[agent].flatMap(({ listed }) => listed) ?? [];
    const allowed = added.filter(({ approved = true }) => approved).map(({ name }) => name);
    return listed([...DRIVERS[agent].settings.servers(), ...allowed], 40);
  });

/** The servers that an agent says it runs with, by where they come from. */
export function sortReported(
  reported: readonly string[],
  knownPlugins: readonly string[] = [],
): Record<"own" | "account" | "plugins", string[]> {
  const own: string[] = [];
  const account: string[] = [];
  const plugins: string[] = [];
  const keyOf = (name: string) => name.replace(/[^\w-]/g, "_");
  for (const name of new Set(reported)) {
    const key = keyOf(name);
    const [, kind, rest = ""] = /^(claude_ai|plugin)_(.+)$/.exec(key) ?? [];
    if (kind === "claude_ai") account.push(rest.replaceAll("_", " "));
    else if (kind === "plugin") {
      // A plugin's servers carry its name before their own.
      plugins.push(knownPlugins.find((plugin) => `${rest}_`.startsWith(`${keyOf(plugin)}_`)) ?? rest);
    } else if (key !== MCP_NAME && key !== OLD_MCP_NAME) own.push(name);
  }
  return { own: listed(own, 30), account: listed(account, 30, TOOL_NAME), plugins: listed(plugins, 30) };
}
