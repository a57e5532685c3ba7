import type {
  Agent,
  AgentTools,
  Device,
  Doer,
  Harness,
  McpLink,
  OtherSession,
  Outcome,
  Priority,
  Repeat,
  Session,
  SessionStatus,
  Surface,
  Task,
  TaskStatus,
  Verdict,
} from "./types.ts";

// Menus list the values in the order of these tables. A label is English and goes through the translator
// where it is shown.

export const STATUS_LABEL: Record<TaskStatus, string> = {
  backlog: "Backlog",
  todo: "Todo",
  progress: "In progress",
  review: "In review",
  done: "Done",
  canceled: "Canceled",
};

export const PRIORITY_LABEL: Record<Priority, string> = {
  0: "No priority",
  1: "Urgent",
  2: "High",
  3: "Medium",
  4: "Low",
};

export const REPEATS: readonly Repeat[] = ["day", "weekday", "week", "month"];

export const REPEAT_LABEL: Record<Repeat, string> = {
  day: "Every day",
  weekday: "Every weekday",
  week: "Every week",
  month: "Every month",
};

export const AGENT_LABEL: Record<Agent, string> = { claude: "Claude Code", codex: "Codex" };
export const DOER_LABEL: Record<Doer, string> = { ...AGENT_LABEL, human: "You" };
export const APP_LABEL: Record<Agent, string> = { claude: "Claude app", codex: "Codex app" };
export const CLOUD_LABEL: Record<Agent, string> = { claude: "Claude Code on the web", codex: "Codex cloud" };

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

export const OUTCOME_LABEL: Record<Outcome, string> = {
  done: "Done",
  partial: "Partly done",
  blocked: "Blocked",
};

export const VERDICT_LABEL: Record<Verdict, string> = {
  met: "Met",
  partly: "Partly met",
  not_met: "Not met",
};

/** The programs that agents' terminals can open in. */
export const TERMINALS: Readonly<Record<string, string>> = /* not translated */ {
  wt: "Windows Terminal",
  cmd: "Command Prompt",
};

export const LIVE_STATUSES: readonly SessionStatus[] = ["starting", "running"];

/** The topics that agent preferences are offered under, in the order in which topics are listed. */
export const SUGGESTED_TOPICS: readonly { name: string; hint: string }[] = [
  { name: "Time and schedule", hint: "When to plan which work, focus time, breaks, days off" },
  { name: "Dates and deadlines", hint: "Due dates and planned days, buffers, reminders" },
  { name: "Writing tasks", hint: "Language, how much detail, estimates, Done when items, labels" },
  { name: "Projects and places", hint: "Which area, project, workspace or computer work goes to" },
  { name: "Agents and sessions", hint: "Which agent does what, models, where sessions run" },
];

/** The first line of a reply that answers a report's questions, and what tells it from a request for changes. */
export const ANSWERS_HEADING = /* not translated */ "My answers to your questions:";

/** Shown while a session waits for the user to send its first message in the agent's own app. */
export const desktopStartText = (agent: Agent) =>
  `Send the prepared first message in the ${APP_LABEL[agent]}: press Enter or select Send. Complete any setup prompts shown there. Tavrenly is waiting for the agent to check in.`;

export const TRUST_FIRST =
  "Claude Code first asks whether you trust the folder: choose “Yes, I trust this folder” in its terminal.";
export const TRUST_WAITING =
  "Claude Code is asking whether you trust this folder. Choose “Yes, I trust this folder” in its terminal.";
export const REOPEN_CONFIRM =
  "Reopen this session in a new terminal? Do it when its terminal is gone. If it's still open, close it first: two terminals on one conversation get in each other's way.";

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

export const PREFERENCE_TEXT_MAX = 500;
export const PREFERENCE_TOPIC_MAX = 60;
export const MAX_PREFERENCES = 100;
export const OTHER_SESSIONS_MAX = 30;
export const MAX_NEEDS = 10;

const ONLINE_MS = 120_000;

/** The agent that works on a task, null for a task the user does alone. */
export function agentOf(record: { agent: Doer | null }, fallback?: Doer | null): Agent | null {
  const doer = record.agent ?? fallback ?? "claude";
  return doer === "human" ? null : doer;
}

/** Whether an agent can run there. A computer that reported no tools is trusted with a terminal. */
export function canRun(tools: AgentTools | null | undefined, surface: Surface): boolean {
  if (!tools) return surface === "terminal";
  return Boolean(surface === "desktop" ? tools.app : tools.cli);
}

export function surfaceOf(chosen: Surface | null | undefined, tools?: AgentTools | null): Surface {
  return chosen ?? (tools?.app && !tools.cli ? "desktop" : "terminal");
}

export function deviceOnline(device: Device, now = Date.now()): boolean {
  return !device.revokedAt && device.lastSeenAt !== null && now - Date.parse(device.lastSeenAt) < ONLINE_MS;
}

export const harnessAgent = (harness: Harness): Agent => (harness.startsWith("claude") ? "claude" : "codex");

export const isAnswers = (text: string) => text.startsWith(ANSWERS_HEADING);

export const isLiveSession = (session: Pick<Session, "status">) => LIVE_STATUSES.includes(session.status);

export const mcpReaches = (link: McpLink) => link === "connected" || link === "old" || link === "cloud";

/** The command-line conversation behind a session that runs outside the planner. */
export function outsideConversation(session: OtherSession): string | null {
  return session.harness === "claude-app" ? (session.cli ?? null) : session.ref;
}

const PLATFORMS: Record<string, string> = {
  windows: "Windows",
  win32: "Windows",
  macos: "macOS",
  darwin: "macOS",
  linux: "Linux",
};

export const platformName = (id: string) => (Object.hasOwn(PLATFORMS, id) ? PLATFORMS[id]! : id);

export const repeatOf = (value: unknown): Repeat | null => REPEATS.find((repeat) => repeat === value) ?? null;

/** The web page of a repository identity, `host/path` or `host/path#sub-folder`. */
export function repoLink(identity: string | null | undefined): { label: string; url: string } | null {
  if (!identity) return null;
  const [repository = "", ...rest] = identity.split("#");
  const folder = rest.join("#");
  if (!/^[a-z0-9][a-z0-9.-]*(\/[a-z0-9._~-]+)+$/.test(repository)) return null;
  const url = `https://${repository}`;
  // Other hosts have other addresses for a folder.
  if (!folder || !repository.startsWith("github.com/")) return { label: repository, url };
  return {
    label: repository,
    url: `${url}/tree/HEAD/${folder.split("/").map(encodeURIComponent).join("/")}`,
  };
}

export function taskHref(task: Pick<Task, "key" | "areaId" | "projectId">): string {
  if (task.projectId) return `/project/${task.projectId}?task=${task.key}`;
  if (task.areaId) return `/area/${task.areaId}?task=${task.key}`;
  return `/inbox?task=${task.key}`;
}

export const sameTopic = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

export const topicHint = (topic: string) => SUGGESTED_TOPICS.find(({ name }) => sameTopic(name, topic))?.hint;

const collator = new Intl.Collator(undefined, { sensitivity: "base" });

/** Sorts the suggested topics first, in their order. */
export function topicOrder(one: string, other: string): number {
  return topicRank(one) - topicRank(other) || collator.compare(one, other);
}

function topicRank(topic: string): number {
  const rank = SUGGESTED_TOPICS.findIndex(({ name }) => sameTopic(name, topic));
  return rank < 0 ? SUGGESTED_TOPICS.length : rank;
}
