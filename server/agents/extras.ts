import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { MCP_NAME, OLD_MCP_NAME, SERVER_NAME, TOOL_NAME } from "../domain/agents.ts";
import { recordOf } from "../domain/json.ts";
import { strings } from "../domain/text.ts";
import type { Agent, AgentExtras } from "../domain/types.ts";
import { claudeConfig } from "./config-files.ts";
import { claudeDir, claudeManagedSettings, codexConfigFile, codexDir, recordIn, textIn } from "./places.ts";
import { claudeFolderEntry } from "./trust.ts";

// What an agent brings to a session besides itself, read from its own files without running anything.

/** What a folder adds to the agents that work in it. */
export type FolderExtras = {
  /** Servers that Claude Code starts only once the user has approved them: null while undecided. */
  claudeMcp: { name: string; approved: boolean | null }[];
  claudeLocal: string[];
  codexMcp: string[];
  skills: number;
  hooks: string[];
  plugins: string[];
  instructions: string[];
};

type Settings = Record<string, unknown> | null;

/** Names that can be shown and passed on, without the planner's own, which every session has. */
function listed(names: Iterable<string>, most = 12, form = SERVER_NAME): string[] {
  const kept = [...new Set(names)].filter(
    (name) => form.test(name) && name !== MCP_NAME && name !== OLD_MCP_NAME,
  );
  return kept.sort().slice(0, most);
}

const keysOf = (value: unknown) => Object.keys(recordOf(value) ?? {});

export function agentExtras(agent: Agent): AgentExtras {
  if (agent === "codex") {
    const config = textIn(codexConfigFile());
    return {
      mcp: listed(codexServers(config)),
      plugins: [],
      skills: skillsIn(join(codexDir(), "skills")),
      hooks: listed(codexHooks(config, join(codexDir(), "hooks.json"))),
    };
  }
  const settings = claudeSettings();
  return {
    mcp: listed(keysOf(claudeConfig()?.mcpServers)),
    plugins: listed(claudePlugins(settings)),
    skills: skillsIn(join(claudeDir(), "skills")),
    hooks: listed(claudeHooks(settings)),
  };
}

export function folderExtras(folder: string): FolderExtras {
  const inFolder = (...path: string[]) => join(folder, ...path);
  const has = (...path: string[]) => existsSync(inFolder(...path));
  const settings = folderSettings(folder);
  const codex = textIn(inFolder(".codex", "config.toml"));
  const approval = claudeApproval(folder);
  return {
    claudeMcp: listed(keysOf(sharedServers(folder)), 20).map((name) => ({ name, approved: approval(name) })),
    claudeLocal: listed(keysOf(claudeFolderEntry(claudeConfig(), folder)?.mcpServers)),
    codexMcp: listed(codexServers(codex)),
    skills: skillsIn(inFolder(".claude", "skills")),
    hooks: listed([...settings.flatMap(claudeHooks), ...codexHooks(codex, inFolder(".codex", "hooks.json"))]),
    plugins: listed(settings.flatMap(claudePlugins)),
    instructions: [
      ...(has("CLAUDE.md") || has(".claude", "CLAUDE.md") ? ["CLAUDE.md"] : []),
      ...(has("AGENTS.md") ? ["AGENTS.md"] : []),
    ],
  };
}

/** The MCP servers that each agent could be given in a folder, or anywhere. */
export function serverChoices(
  folder: string | null,
  here = folder ? folderExtras(folder) : null,
): Record<Agent, string[]> {
  const approved = here?.claudeMcp.filter((server) => server.approved).map(({ name }) => name);
  return {
    claude: listed(
      [...keysOf(claudeConfig()?.mcpServers), ...(here?.claudeLocal ?? []), ...(approved ?? [])],
      40,
    ),
    codex: listed([...codexServers(textIn(codexConfigFile())), ...(here?.codexMcp ?? [])], 40),
  };
}

/** The chosen servers as Claude Code is to start them: what a folder says of one counts before the user's own. */
export function claudeServers(folder: string, chosen: readonly string[]): Record<string, unknown> {
  const config = claudeConfig();
  const approval = claudeApproval(folder);
  const local = recordOf(claudeFolderEntry(config, folder)?.mcpServers);
  const shared = recordOf(sharedServers(folder));
  const users = recordOf(config?.mcpServers);
  const definitions = listed(chosen, chosen.length).map((name) => {
    const places = [local, approval(name) === true ? shared : null, users];
    return [name, places.map((servers) => entryOf(servers, name)).find((definition) => definition !== null)];
  });
  return Object.fromEntries(definitions.filter(([, definition]) => definition));
}

/** Codex takes no list of servers to start: those that weren't chosen are switched off by name. */
export function codexServersOff(folder: string, chosen: readonly string[]): string[] {
  const configs = [codexConfigFile(), join(folder, ".codex", "config.toml")];
  const names = configs.flatMap((file) => codexServers(textIn(file)));
  return listed(names, names.length, /^[\w-]{1,48}$/).filter((name) => !chosen.includes(name));
}

/** The variables by which a user has set up an agent's telemetry. */
export const TELEMETRY_VAR =
  /^(CLAUDE_CODE_ENABLE_TELEMETRY|OTEL_METRICS_EXPORTER|OTEL_EXPORTER_OTLP_(METRICS_)?(ENDPOINT|HEADERS|PROTOCOL))$/;

export function claudeTelemetrySet(): boolean {
  return [claudeSettings(), recordIn(claudeManagedSettings())].some(
    (settings) =>
      typeof settings?.otelHeadersHelper === "string" ||
      keysOf(settings?.env).some((name) => TELEMETRY_VAR.test(name)),
  );
}

export function codexTelemetrySet(): boolean {
  return /^[ \t]*(otel\.)?metrics_exporter[ \t]*=/m.test(textIn(codexConfigFile()) ?? "");
}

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

const claudeSettings = () => recordIn(join(claudeDir(), "settings.json"));

/** The folder's own settings, first those of this computer alone. */
const folderSettings = (folder: string) =>
  ["settings.local.json", "settings.json"].map((name) => recordIn(join(folder, ".claude", name)));

const sharedServers = (folder: string) => recordIn(join(folder, ".mcp.json"))?.mcpServers;

function claudePlugins(settings: Settings): string[] {
  const plugins = Object.entries(recordOf(settings?.enabledPlugins) ?? {});
  return plugins.filter(([, enabled]) => enabled === true).map(([name]) => name.split("@")[0]!);
}

function claudeHooks(settings: Settings): string[] {
  const hooks = Object.entries(recordOf(settings?.hooks) ?? {});
  return hooks.filter(([, list]) => Array.isArray(list) && list.length > 0).map(([name]) => name);
}

/** Whether the user has approved a server of the folder's `.mcp.json`; null while undecided. */
function claudeApproval(folder: string): (name: string) => boolean | null {
  const sources = [claudeFolderEntry(claudeConfig(), folder), ...folderSettings(folder), claudeSettings()];
  const namedIn = (list: string) => new Set(sources.flatMap((source) => strings(source?.[list])));
  const disabled = namedIn("disabledMcpjsonServers");
  const enabled = namedIn("enabledMcpjsonServers");
  const all = sources.some((source) => source?.enableAllProjectMcpServers === true);
  return (name) => (disabled.has(name) ? false : all || enabled.has(name) || null);
}

/** The servers that a configuration of Codex sets up and doesn't switch off. */
function codexServers(config: string | null): string[] {
  const tables = (config ?? "").split(/^(?=[ \t]*\[)/m);
  return tables.flatMap((table) => {
    const header = /^[ \t]*\[[ \t]*mcp_servers\.(?:([\w-]+)|"([^"\n]+)")[ \t]*\][ \t]*\r?(?:\n|$)/.exec(
      table,
    );
    if (!header || /^[ \t]*enabled[ \t]*=[ \t]*false\b/m.test(table)) return [];
    return [header[1] ?? header[2]!];
  });
}

function codexHooks(config: string | null, hooksFile: string): string[] {
  const tables = [...(config ?? "").matchAll(/^[ \t]*\[\[[ \t]*hooks\.([A-Za-z]+)[ \t]*\]\]/gm)];
  const file = recordIn(hooksFile);
  const named = keysOf(recordOf(file?.hooks) ?? file).filter((name) => /^[A-Z][A-Za-z]+$/.test(name));
  return [...tables.map(([, name]) => name!), ...named];
}

function skillsIn(folder: string): number {
  if (!existsSync(folder)) return 0;
  try {
    return readdirSync(folder).filter((name) => existsSync(join(folder, name, "SKILL.md"))).length;
  } catch {
    return 0;
  }
}

const entryOf = (record: Settings, name: string) =>
  record && Object.hasOwn(record, name) ? recordOf(record[name]) : null;
