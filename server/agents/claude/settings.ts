import { existsSync, readFileSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { cloudMcpUrl } from "../../account/service.ts";
import { agentCommandFor, deviceConfig, lastingOwnerToken } from "../../device/config.ts";
import { holdsAny, repoRoot } from "../../device/folders.ts";
import { MCP_NAME, OLD_MCP_NAME } from "../../domain/agents.ts";
import { recordOf } from "../../domain/json.ts";
import { strings } from "../../domain/text.ts";
import type { ActionResult } from "../../domain/types.ts";
import { mcpUrl } from "../../process/address.ts";
import { processWide } from "../../process/process-wide.ts";
import type { Config, InFolder } from "../config-files.ts";
import { editConfig, keysOf, listed, realPath, skillsIn } from "../config-files.ts";
import { TELEMETRY_VAR } from "../launch-material.ts";
import { recordIn } from "../places.ts";
import { execLine } from "../process.ts";

export const dir = () => process.env.CLAUDE_CONFIG_DIR || join(homedir(), ".claude");
export const ownFolders = /^\.claude(?:[\\/]|$)|(?:^|[\\/])claude[\\/]scratch-workspaces[\\/]/i;
/** It lies beside Claude Code's folder, and in it when that was moved. */
export const configFile = () => join(process.env.CLAUDE_CONFIG_DIR || homedir(), ".claude.json");
/** What whoever manages the computer sets for everybody on it. */
const managedSettings = () =>
  join(process.env.ProgramFiles || "C:\\Program Files", "ClaudeCode", "managed-settings.json");

export const client = "claude-code";
export const namesServers = true;

export function mcpEntry(name: string) {
  const entry = recordOf(recordOf(claudeConfig()?.mcpServers)?.[name]);
  const authorization = recordOf(entry?.headers)?.Authorization;
  return entry && { url: entry.url, hasToken: authorization === `Bearer ${deviceConfig().ownerToken}` };
}

export const signIn = {
  opened:
    "Claude Code uses Tavrenly Cloud for all your projects. Allow it in the browser page the new terminal opens.",
  byHand:
    "Claude Code uses Tavrenly Cloud for all your projects. Now run claude mcp login tavrenly in a terminal and allow it in the browser.",
};

export const servers = () => keysOf(claudeConfig()?.mcpServers);

export const extras = () => extrasIn([userSettings()]);

export function inFolder(folder: string): InFolder {
  const has = (...path: string[]) => existsSync(join(folder, ...path));
  const approval = approvals(folder);
  const shared = listed(keysOf(sharedServers(folder)), 20);
  const local = listed(keysOf(localServers(folder)));
  return {
    servers: [
      {
        text: "Claude Code MCP servers from .mcp.json: {0}",
        listed: shared.map((name) => ({ name, approved: approval(name) })),
      },
      {
        text: "Claude Code MCP servers for this folder: {0}",
        listed: local.map((name) => ({ name })),
      },
    ],
    ...extrasIn(folderSettings(folder)),
    skills: skillsIn(join(folder, ".claude")),
    instructions: has("CLAUDE.md") || has(".claude", "CLAUDE.md") ? ["CLAUDE.md"] : [],
  };
}

/** The plugins that are switched on, and the kinds of hooks. */
function extrasIn(settings: (Config | null)[]): { plugins: string[]; hooks: string[] } {
  const entriesIn = (name: string) => settings.flatMap((one) => Object.entries(recordOf(one?.[name]) ?? {}));
  const plugins = entriesIn("enabledPlugins").filter(([, enabled]) => enabled === true);
  const hooks = entriesIn("hooks").filter(([, list]) => Array.isArray(list) && list.length > 0);
  return { plugins: plugins.map(([name]) => name.split("@")[0]!), hooks: hooks.map(([name]) => name) };
}

/** The chosen servers as Claude Code is to start them: what a folder says of one counts before the user's own. */
export function claudeServers(folder: string, chosen: readonly string[]): Record<string, unknown> {
  const approval = approvals(folder);
  const local = recordOf(localServers(folder));
  const shared = recordOf(sharedServers(folder));
  const users = recordOf(claudeConfig()?.mcpServers);
  const definitions = listed(chosen, chosen.length).map((name) => {
    const places = [local, approval(name) === true ? shared : null, users];
    return [name, places.map((servers) => entryOf(servers, name)).find((definition) => definition !== null)];
  });
  return Object.fromEntries(definitions.filter(([, definition]) => definition));
}

export function isTelemetrySet(): boolean {
  return [userSettings(), recordIn(managedSettings())].some(
    (settings) =>
      typeof settings?.otelHeadersHelper === "string" ||
      keysOf(settings?.env).some((name) => TELEMETRY_VAR.test(name)),
  );
}

const userSettings = () => recordIn(join(dir(), "settings.json"));

/** The folder's own settings, first those of this computer alone. */
const folderSettings = (folder: string) =>
  ["settings.local.json", "settings.json"].map((name) => recordIn(join(folder, ".claude", name)));

const localServers = (folder: string) => claudeFolderEntry(claudeConfig(), folder)?.mcpServers;
const sharedServers = (folder: string) => recordIn(join(folder, ".mcp.json"))?.mcpServers;

/** Whether the user has approved a server of the folder's `.mcp.json`; null while undecided. */
function approvals(folder: string): (name: string) => boolean | null {
  const sources = [claudeFolderEntry(claudeConfig(), folder), ...folderSettings(folder), userSettings()];
  const namedIn = (list: string) => new Set(sources.flatMap((source) => strings(source?.[list])));
  const disabled = namedIn("disabledMcpjsonServers");
  const enabled = namedIn("enabledMcpjsonServers");
  const all = sources.some((source) => source?.enableAllProjectMcpServers === true);
  return (name) => (disabled.has(name) ? false : all || enabled.has(name) || null);
}

const entryOf = (record: Config | null, name: string) =>
  record && Object.hasOwn(record, name) ? recordOf(record[name]) : null;

const held = processWide("claude-config", () => ({ stamp: "", config: null as Config | null }));

/** Claude Code's configuration, read again once it changes. Null when it can't be read. */
export function claudeConfig(): Config | null {
  const file = configFile();
  try {
    const { mtimeMs, size } = statSync(file);
    const stamp = `${file}:${mtimeMs}:${size}`;
    if (stamp !== held.stamp) {
      held.config = recordOf(JSON.parse(readFileSync(file, "utf8")));
      held.stamp = stamp;
    }
    return held.config;
  } catch {
    return null;
  }
}

const sameCase = (path: string) => path.toLowerCase().normalize("NFC");
const withSlashes = (path: string) => path.replaceAll("\\", "/");

/** What a configuration keeps about folders. A page may ask for hundreds of them. */
const entriesOf = new WeakMap<Config, Map<string, Config | null>>();

/** What Claude Code keeps about one folder. */
function claudeFolderEntry(config: Config | null, folder: string): Config | null {
  if (!config) return null;
  let entries = entriesOf.get(config);
  if (!entries) {
    const all = Object.entries(recordOf(config.projects) ?? {}).toReversed();
    entries = new Map(all.map(([key, entry]) => [sameCase(key), recordOf(entry)]));
    entriesOf.set(config, entries);
  }
  return entries.get(sameCase(withSlashes(resolve(folder)))) ?? null;
}

export function trustCheck(): (folder: string) => boolean {
  const config = claudeConfig();
  if (!config) return () => false;
  const trusted = new Set(
    Object.entries(recordOf(config.projects) ?? {})
      .filter(([, entry]) => recordOf(entry)?.hasTrustDialogAccepted === true)
      .map(([key]) => sameCase(key)),
  );
  const isRepository = remembered((folder) => existsSync(join(folder, ".git")));
  return remembered((folder) => {
    const top = repoRoot(folder, isRepository);
    for (let place = resolve(folder); ; place = dirname(place)) {
      if (trusted.has(sameCase(withSlashes(place)))) return false;
      if (place === top || place === dirname(place)) return true;
    }
  });
}

function remembered(answer: (folder: string) => boolean): (folder: string) => boolean {
  const answers = new Map<string, boolean>();
  return (folder) => {
    const known = answers.get(folder) ?? answer(folder);
    answers.set(folder, known);
    return known;
  };
}

export function trust(folder: string): boolean {
  if (!trustCheck()(folder)) return false;
  return editConfig(configFile(), (text) => {
    const config = configIn(text);
    if (!config) return null;
    const projects = { ...recordOf(config.projects) };
    for (const path of [resolve(folder), realPath(folder) ?? folder].map(withSlashes)) {
      projects[path] = { ...recordOf(projects[path]), hasTrustDialogAccepted: true };
    }
    const indent = /^\{\r?\n([ \t]+)/.exec(text)?.[1] ?? 2;
    return JSON.stringify({ ...config, projects }, null, indent) + (text.endsWith("\n") ? "\n" : "");
  });
}

/** The configuration with its numbers to the letter: the agent may write some that JavaScript would round. */
function configIn(text: string): Config | null {
  try {
    return recordOf(
      JSON.parse(text, (_, value, { source }) => (typeof value === "number" ? JSON.rawJSON(source!) : value)),
    );
  } catch {
    return null;
  }
}

const failed = (error: string): ActionResult => ({ ok: false, error });

async function connectClaudeCode(tool: string, toCloud: boolean): Promise<ActionResult> {
  if (await problemWith(tool, "--version")) {
    const command = agentCommandFor("claude");
    return failed(
      command === "claude"
        ? "Claude Code isn't installed, or `claude` isn't on your PATH."
        : `Claude Code isn't installed, or \`claude\` isn't on your PATH. Sessions start it as ${command}, as you set it.`,
    );
  }
  // It adds none where there is one, and says so when there was none to remove.
  for (const name of [MCP_NAME, OLD_MCP_NAME])
    await problemWith(tool, "mcp", "remove", name, "--scope", "user");
  const ownerToken = lastingOwnerToken();
  const server = toCloud
    ? [MCP_NAME, cloudMcpUrl()]
    : [MCP_NAME, mcpUrl(), "--header", /* not translated */ `Authorization: Bearer ${ownerToken}`];
  const problem = await problemWith(tool, "mcp", "add", "--transport", "http", "--scope", "user", ...server);
  if (problem) return failed(`Claude Code didn't take it: ${problem.replaceAll(ownerToken, "…")}`);
  const message = "Connected Claude Code for all your projects. New Claude Code sessions can use Tavrenly.";
  return { ok: true, message };
}

export { connectClaudeCode as connect };

const UNSAFE_IN_ARGUMENTS = ['"', "%", "^", "&", "|", "<", ">", "!"];

/** Runs the tool. Null when that went well, else the first line of what it says about it. */
async function problemWith(tool: string, ...args: string[]): Promise<string | null> {
  if (args.some((argument) => holdsAny(argument, UNSAFE_IN_ARGUMENTS))) {
    return "Refusing to pass that through cmd.exe.";
  }
  const line = [tool, ...args.map((argument) => (/[\s:]/.test(argument) ? `"${argument}"` : argument))];
  const { code, stdout, stderr } = await execLine(line.join(" "), { timeout: 30_000 });
  if (code === 0) return null;
  return /\S.*/.exec(`${stderr}\n${stdout}`)?.[0] ?? /* translated */ "it gave no reason.";
}
