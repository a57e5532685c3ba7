import { matches, recordOf, UTC_TIME } from "./json.ts";
import { strings } from "./text.ts";
import type { Agent, AgentExtras, AgentLogin, AgentTools, Doer, Harness, McpLink, Surface } from "./types.ts";

export const SURFACES = ["terminal", "desktop", "cloud"] as const satisfies Surface[];

export const AGENT_LABEL: Record<Agent, string> = { claude: "Claude Code", codex: "Codex" };
/** Where there is little room. */
export const SHORT_AGENT: Record<Agent, string> = /* not translated */ { claude: "Claude", codex: "Codex" };
export const AGENTS = Object.keys(AGENT_LABEL) as Agent[];
/** Who works on what nobody was chosen for. */
export const DEFAULT_AGENT: Agent = "claude";
export const DOER_LABEL: Record<Doer, string> = { ...AGENT_LABEL, human: "You" };
export const APP_LABEL: Record<Agent, string> = { claude: "Claude app", codex: "Codex app" };
export const CLOUD_LABEL: Record<Agent, string> = { claude: "Claude Code on the web", codex: "Codex cloud" };

/** The option of the agent's tool that pulls a session out of its cloud; null where it stays there. */
export const CLOUD_PULL: Record<Agent, string | null> = { claude: "--teleport", codex: null };

export const HARNESS_LABEL: Record<Harness, string> = {
  "claude-cli": "Claude Code",
  "claude-app": "Claude app",
  "codex-cli": "Codex CLI",
  "codex-app": "Codex app",
};

export const SURFACE_LABEL: Record<Surface, string> = {
  terminal: "Terminal",
  desktop: "Desktop app",
  cloud: "Cloud",
};

/** Shown while a session waits for the user to send its first message in the agent's own app. */
export const desktopStartText = (agent: Agent) =>
  `Send the prepared first message in the ${APP_LABEL[agent]}: press Enter or select Send. Complete any setup prompts shown there. Tavrenly is waiting for the agent to check in.`;

export const TRUST_FIRST =
  "Claude Code first asks whether you trust the folder: choose “Yes, I trust this folder” in its terminal.";
export const TRUST_WAITING =
  "Claude Code is asking whether you trust this folder. Choose “Yes, I trust this folder” in its terminal.";

/** The name of the planner's MCP server in the agents' configurations. */
export const MCP_NAME = "tavrenly";
/** Agents set up long ago may still have the server under this name. */
export const OLD_MCP_NAME = "ombrisk";

export const CONNECT_CARD_COOKIE = "tn_connect_card";

/** What an agent has on a computer that reported nothing about it. */
export const NO_AGENT_TOOLS: AgentTools = {
  cli: null,
  app: null,
  mcp: "missing",
  login: { state: "unknown" },
};

export const isAgent = (value: unknown): value is Agent => AGENTS.includes(value as Agent);

export const forAgents = <Value>(valueFor: (agent: Agent) => Value): Record<Agent, Value> =>
  Object.fromEntries(AGENTS.map((agent) => [agent, valueFor(agent)])) as Record<Agent, Value>;

/** The agent that works on a task, null for a task the user does alone. */
export function agentOf(record: { agent: Doer | null }, fallback?: Doer | null): Agent | null {
  const doer = record.agent ?? fallback ?? DEFAULT_AGENT;
  return doer === "human" ? null : doer;
}

/** The agent that starts on a task. */
export const agentFor = (record: { agent: Doer | null }, fallback?: Doer | null): Agent =>
  agentOf(record, fallback) ?? DEFAULT_AGENT;

/** Whether an agent can run there. A computer that reported no tools is trusted with a terminal. */
export function canRun(tools: AgentTools | null | undefined, surface: Surface): boolean {
  if (!tools) return surface === "terminal";
  if (surface === "cloud" && !knowsCloud(tools)) return false;
  return Boolean(surface === "desktop" ? tools.app : tools.cli);
}

/** Versions of a tool may lack the command that starts sessions in its cloud, as newer ones of Codex do. */
export const knowsCloud = (tools: AgentTools | null | undefined): boolean => tools?.cli?.cloud !== false;
export const noCloudText = (agent: Agent) =>
  `This version of ${AGENT_LABEL[agent]} can't start sessions in ${CLOUD_LABEL[agent]}.`;

export function surfaceOf(chosen: Surface | null | undefined, tools?: AgentTools | null): Surface {
  return chosen ?? (tools?.app && !tools.cli ? "desktop" : "terminal");
}

export const harnessAgent = (harness: Harness) => harness.replace(/-\w+$/, "") as Agent;

export const mcpReaches = (link: McpLink) => link === "connected" || link === "old" || link === "cloud";

/** An MCP server as agents name it in their configuration. */
export const SERVER_NAME = /^[\w.@:+-]{1,48}$/;

/** Connectors of an agent's account may have spaces in their names, and so may the tools a task needs. */
export const TOOL_NAME = /^[\w .@:+-]{1,48}$/;

export function loginOf(value: unknown): AgentLogin {
  const { state, method, plan } = recordOf(value) ?? {};
  const name = (text: unknown) => {
    const clean = typeof text === "string" ? text.trim().toLowerCase() : "";
    return /^[a-z0-9][a-z0-9 ._-]{0,23}$/.test(clean) ? clean : null;
  };
  const [methodName, planName] = [name(method), name(plan)];
  return {
    state: state === "in" || state === "out" ? state : "unknown",
    ...(methodName && { method: methodName }),
    ...(planName && { plan: planName }),
  };
}

/** The servers, plugins, skills and hooks an agent has besides ours, at most `longest` names of each kind. */
export function extrasOf(value: unknown, longest = 12): AgentExtras | undefined {
  const report = recordOf(value);
  if (!report) return undefined;
  const names = (list: unknown, form: RegExp) =>
    strings(list)
      .filter((name) => form.test(name))
      .slice(0, longest);
  const { skills, accountAt } = report;
  return {
    mcp: names(report.mcp, SERVER_NAME),
    plugins: names(report.plugins, SERVER_NAME),
    skills: Number.isInteger(skills) ? Math.min(Math.max(skills as number, 0), 9999) : 0,
    hooks: names(report.hooks, /^[A-Za-z]{1,40}$/),
    ...(matches(accountAt, UTC_TIME) && { account: names(report.account, TOOL_NAME), accountAt }),
  };
}

/** A Codex cloud environment's label or id. */
export const CODEX_ENV = /^[A-Za-z0-9][A-Za-z0-9 ._/:-]{0,99}$/;

export function codexEnvProblem(text: string): string | null {
  if (CODEX_ENV.test(text)) return null;
  return "Use the environment's label or id: letters, digits, spaces and . _ / : - (up to 100 characters).";
}

const ADD_SERVER: Record<Agent, (url: string) => string> = {
  claude: (url) => `claude mcp add --transport http --scope user ${MCP_NAME} ${url}`,
  codex: (url) => `codex mcp add ${MCP_NAME} --url ${url}`,
};

/** What connects an agent to an endpoint where it signs in, as the user types it in a terminal. */
export const signInCommands = (agent: Agent, url: string): string[] => [
  ADD_SERVER[agent](url),
  `${agent} mcp login ${MCP_NAME}`,
];
