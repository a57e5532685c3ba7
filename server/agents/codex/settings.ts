import { copyFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { cloudMcpUrl } from "../../account/service.ts";
import { deviceConfig, lastingOwnerToken } from "../../device/config.ts";
import { errorText } from "../../device/failures.ts";
import { repoRoot } from "../../device/folders.ts";
import { mainCheckout } from "../../device/repository.ts";
import { MCP_NAME, OLD_MCP_NAME } from "../../domain/agents.ts";
import { recordOf } from "../../domain/json.ts";
import type { ActionResult } from "../../domain/types.ts";
import { mcpUrl } from "../../process/address.ts";
import { editConfig, type InFolder, keysOf, listed, realPath } from "../config-files.ts";
import { recordIn, textIn } from "../places.ts";

export const dir = () => process.env.CODEX_HOME || join(homedir(), ".codex");
export const ownFolders = /^(?:\.codex|Documents[\\/]Codex)(?:[\\/]|$)/i;
export const configFile = () => join(dir(), "config.toml");

export const client = "codex-mcp-client";
export const namesServers = false;
export const trustCheck = null;

export const signIn = {
  opened: "Codex and its app use Tavrenly Cloud. Allow it in the browser page the new terminal opens.",
  byHand:
    "Codex and its app use Tavrenly Cloud. Now run codex mcp login tavrenly in a terminal and allow it in the browser.",
};

export const servers = () => serversIn(textIn(configFile()));

export const extras = () => ({ plugins: [], hooks: hooksIn(dir()) });

export function inFolder(folder: string): InFolder {
  const own = join(folder, ".codex");
  const servers = listed(serversIn(textIn(join(own, "config.toml"))));
  return {
    servers: [{ text: "Codex MCP servers: {0}", listed: servers.map((name) => ({ name })) }],
    skills: 0,
    hooks: hooksIn(own),
    plugins: [],
    instructions: existsSync(join(folder, "AGENTS.md")) ? ["AGENTS.md"] : [],
  };
}

/** The lines that set it up, with its sub-tables, tell. */
export function mcpEntry(name: string) {
  const lines = textIn(configFile())?.split("\n") ?? [];
  const start = lines.findIndex((line) => line.startsWith(`[mcp_servers.${name}]`));
  if (start < 0) return null;
  const isNext = (line: string) => line.startsWith("[") && !line.startsWith(`[mcp_servers.${name}.`);
  const next = lines.findIndex((line, index) => index > start && isNext(line));
  const table = lines.slice(start, next < 0 ? undefined : next).join("\n");
  const [, , url] = /^[ \t]*url[ \t]*=[ \t]*(["'])(.*?)\1/m.exec(table) ?? [];
  return { url, hasToken: table.includes(deviceConfig().ownerToken) };
}

/** Codex takes no list of servers to start: those that weren't chosen are switched off by name. */
export function codexServersOff(folder: string, chosen: readonly string[]): string[] {
  const configs = [configFile(), join(folder, ".codex", "config.toml")];
  const names = configs.flatMap((file) => serversIn(textIn(file)));
  return listed(names, names.length, /^[\w-]{1,48}$/).filter((name) => !chosen.includes(name));
}

export function isTelemetrySet(): boolean {
  return /^[ \t]*(otel\.)?metrics_exporter[ \t]*=/m.test(textIn(configFile()) ?? "");
}

/** The servers that a configuration of Codex sets up and doesn't switch off. */
function serversIn(config: string | null): string[] {
  const tables = (config ?? "").split(/^(?=[ \t]*\[)/m);
  return tables.flatMap((table) => {
    const header = /^[ \t]*\[[ \t]*mcp_servers\.(?:([\w-]+)|"([^"\n]+)")[ \t]*\][ \t]*\r?(?:\n|$)/.exec(
      table,
    );
    if (!header || /^[ \t]*enabled[ \t]*=[ \t]*false\b/m.test(table)) return [];
    return [header[1] ?? header[2]!];
  });
}

function hooksIn(folder: string): string[] {
  const config = textIn(join(folder, "config.toml")) ?? "";
  const tables = [...config.matchAll(/^[ \t]*\[\[[ \t]*hooks\.([A-Za-z]+)[ \t]*\]\]/gm)];
  const file = recordIn(join(folder, "hooks.json"));
  const named = keysOf(recordOf(file?.hooks) ?? file).filter((name) => /^[A-Z][A-Za-z]+$/.test(name));
  return [...tables.map(([, name]) => name!), ...named];
}

/** A quoted key that stands where the configuration says something about a folder. */
const FOLDER_KEY =
  /^[ \t]*(?:(?:\[[ \t]*)?projects[ \t]*\.[ \t]*)?('[^'\n]*'|"(?:[^"\\\n]|\\.)*")[ \t]*[\].=]/gm;

/** Codex asks about the folder's repository. */
export function trust(folder: string): boolean {
  const root = repoRoot(folder);
  const place = root ? mainCheckout(root) : resolve(folder);
  const path = realPath(place) ?? place;
  return editConfig(configFile(), (text) => {
    const known = [...text.matchAll(FOLDER_KEY)].map(([, key]) => keyText(key!));
    const isKnown = known.some((key) => key !== null && resolve(key).toLowerCase() === path.toLowerCase());
    // One table may not be written in both of TOML's ways.
    if (isKnown || /^[ \t]*projects[ \t]*=/m.test(text)) return null;
    const table = `[projects."${path.replace(/["\\]/g, "\\$&")}"]\ntrust_level = "trusted"\n`;
    return (text && `${text}${text.endsWith("\n") ? "" : "\n"}\n${table}`) || table;
  });
}

/** A quoted key of TOML, whose escapes are those of JSON but for a few that no path needs. */
function keyText(key: string): string | null {
  if (key.startsWith("'")) return key.slice(1, -1);
  try {
    return JSON.parse(key);
  } catch {
    return null;
  }
}

/** The CLI and the app share the file. */
async function connectCodex(_tool: string, toCloud: boolean): Promise<ActionResult> {
  const ownerToken = lastingOwnerToken();
  if (!toCloud && !/^[\w-]+$/.test(ownerToken)) {
    const error = "Tavrenly's MCP token has characters Codex's config can't take. Make a new one first.";
    return { ok: false, error };
  }
  const file = configFile();
  const table = [
    `[mcp_servers.${MCP_NAME}]`,
    ...(toCloud
      ? [`url = "${cloudMcpUrl()}"`]
      : [`url = "${mcpUrl()}"`, `http_headers = { Authorization = "Bearer ${ownerToken}" }`]),
  ];
  try {
    mkdirSync(dirname(file), { recursive: true });
    // Makes it where it is missing, and fails where it mustn't be changed or read.
    writeFileSync(file, "", { flag: "a+", mode: 0o600 });
    readFileSync(file);
    const isChanged = editConfig(file, (text) => {
      // One table may not be written in both of TOML's ways.
      if (/^[ \t]*mcp_servers[ \t]*=/m.test(text.split(/^\[/m, 1)[0]!)) {
        throw new Error("it has all its MCP servers in one line, where no other can be added.");
      }
      if (hasEntryElsewhere(text)) {
        throw new Error(
          "it has Tavrenly's server among other settings. Delete it there, then connect again.",
        );
      }
      if (text) copyFileSync(file, `${file}.tavrenly-backup`);
      return withTable(text, table);
    });
    if (!isChanged) throw new Error("Codex keeps changing it. Try again in a moment.");
  } catch (failure) {
    return { ok: false, error: `Couldn't write ${file}: ${errorText(failure)}` };
  }
  return { ok: true, message: "Connected Codex, its app included. New Codex sessions can use Tavrenly." };
}

export { connectCodex as connect };

const OURS = new RegExp(`^[ \\t]*\\[mcp_servers\\.(["']?)(?:${MCP_NAME}|${OLD_MCP_NAME})\\1[.\\]]`);

const KEY = `[ \\t]*(["']?)${MCP_NAME}\\1[ \\t]*[.=]`;
const IN_TABLE = new RegExp(`^${KEY}`, "m");
const BEFORE_TABLES = new RegExp(`^[ \\t]*mcp_servers[ \\t]*\\.${KEY}`, "m");

/** Whether the planner's server is written in a line of its own or key by key: Codex refuses a table beside that. */
function hasEntryElsewhere(text: string): boolean {
  const [start = "", ...tables] = partsOf(text);
  const servers = tables.filter((table) => /^[ \t]*\[[ \t]*mcp_servers[ \t]*\]/.test(table));
  return BEFORE_TABLES.test(start) || servers.some((table) => IN_TABLE.test(table));
}

/** The tables, and between them the blank lines and comments right above the next one: they go with what they stand above. */
function partsOf(text: string): string[] {
  const parts = [""];
  let between = "";
  for (const line of text.split(/(?<=\n)/)) {
    if (/^[ \t]*\[/.test(line)) {
      parts.push(between, line);
      between = "";
    } else if (/^[ \t]*(?:#.*)?\r?\n?$/.test(line)) between += line;
    else {
      parts.push(parts.pop() + between + line);
      between = "";
    }
  }
  return [...parts, between];
}

/** Codex's configuration with this table in place of every earlier one for the planner. */
function withTable(text: string, table: string[]): string {
  const lineBreak = text.includes("\r\n") ? "\r\n" : "\n";
  const others = partsOf(text)
    .filter((part) => !OURS.test(part))
    .join("")
    .trimEnd();
  return [...(others && [others, ""]), ...table, ""].join(lineBreak);
}
