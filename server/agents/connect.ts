import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { cloudMcpUrl } from "../account/service.ts";
import { agentCommandFor, lastingOwnerToken } from "../device/config.ts";
import { errorText } from "../device/failures.ts";
import { holdsAny } from "../device/folders.ts";
import { MCP_NAME, OLD_MCP_NAME } from "../domain/agents.ts";
import type { ActionResult, Agent } from "../domain/types.ts";
import { mcpUrl } from "../process/address.ts";
import { editConfig } from "./config-files.ts";
import { codexConfigFile } from "./places.ts";
import { execLine } from "./process.ts";
import { cliBinary } from "./tools.ts";

/** Opens a terminal in which the agent signs in to the account. Answers why it couldn't, or null. */
type OpenLogin = (agent: Agent) => Promise<string | null>;

type Connected = ActionResult & {
  /** Whether the agent's sign-in has opened. */
  opened?: boolean;
};

/**
 * Registers the MCP server with the agent, for all that the user does with it: this computer's with its token, or with
 * `openLogin` the account's, where the agent signs in.
 */
export async function connectAgent(agent: Agent, openLogin?: OpenLogin): Promise<Connected> {
  const connected = await (agent === "claude" ? connectClaudeCode : connectCodex)(Boolean(openLogin));
  return connected.ok && openLogin ? cloudLoginMessage(agent, await openLogin(agent)) : connected;
}

const LOGINS: Record<Agent, { opened: string; byHand: string }> = {
  claude: {
    opened:
      "Claude Code uses Tavrenly Cloud for all your projects. Allow it in the browser page the new terminal opens.",
    byHand:
      "Claude Code uses Tavrenly Cloud for all your projects. Now run claude mcp login tavrenly in a terminal and allow it in the browser.",
  },
  codex: {
    opened: "Codex and its app use Tavrenly Cloud. Allow it in the browser page the new terminal opens.",
    byHand:
      "Codex and its app use Tavrenly Cloud. Now run codex mcp login tavrenly in a terminal and allow it in the browser.",
  },
};

function cloudLoginMessage(agent: Agent, problem: string | null): Connected {
  const { opened, byHand } = LOGINS[agent];
  return { ok: true, message: problem ? byHand : opened, opened: !problem };
}

const failed = (error: string): ActionResult => ({ ok: false, error });

async function connectClaudeCode(toCloud: boolean): Promise<ActionResult> {
  if (await claudeProblem("--version")) {
    const command = agentCommandFor("claude");
    return failed(
      command === "claude"
        ? "Claude Code isn't installed, or `claude` isn't on your PATH."
        : `Claude Code isn't installed, or \`claude\` isn't on your PATH. Sessions start it as ${command}, as you set it.`,
    );
  }
  // It adds none where there is one, and says so when there was none to remove.
  for (const name of [MCP_NAME, OLD_MCP_NAME]) await claudeProblem("mcp", "remove", name, "--scope", "user");
  const ownerToken = lastingOwnerToken();
  const server = toCloud
    ? [MCP_NAME, cloudMcpUrl()]
    : [MCP_NAME, mcpUrl(), "--header", /* not translated */ `Authorization: Bearer ${ownerToken}`];
  const problem = await claudeProblem("mcp", "add", "--transport", "http", "--scope", "user", ...server);
  if (problem) return failed(`Claude Code didn't take it: ${problem.replaceAll(ownerToken, "…")}`);
  const message = "Connected Claude Code for all your projects. New Claude Code sessions can use Tavrenly.";
  return { ok: true, message };
}

const UNSAFE_IN_ARGUMENTS = ['"', "%", "^", "&", "|", "<", ">", "!"];

/** Runs Claude Code's own tool. Null when that went well, else the first line of what it says about it. */
async function claudeProblem(...args: string[]): Promise<string | null> {
  if (args.some((argument) => holdsAny(argument, UNSAFE_IN_ARGUMENTS))) {
    return "Refusing to pass that through cmd.exe.";
  }
  const line = [
    cliBinary("claude"),
    ...args.map((argument) => (/[\s:]/.test(argument) ? `"${argument}"` : argument)),
  ];
  const { code, stdout, stderr } = await execLine(line.join(" "), { timeout: 30_000 });
  if (code === 0) return null;
  return /\S.*/.exec(`${stderr}\n${stdout}`)?.[0] ?? /* translated */ "it gave no reason.";
}

/** The CLI and the app share the file. */
function connectCodex(toCloud: boolean): ActionResult {
  const ownerToken = lastingOwnerToken();
  if (!toCloud && !/^[\w-]+$/.test(ownerToken)) {
    return failed("Tavrenly's MCP token has characters Codex's config can't take. Make a new one first.");
  }
  const file = codexConfigFile();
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
    return failed(`Couldn't write ${file}: ${errorText(failure)}`);
  }
  return { ok: true, message: "Connected Codex, its app included. New Codex sessions can use Tavrenly." };
}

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
