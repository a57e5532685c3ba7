/* not translated */
import { randomUUID } from "node:crypto";
import { readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  claudeServers,
  claudeTelemetrySet,
  codexServersOff,
  codexTelemetrySet,
  TELEMETRY_VAR,
} from "../agents/extras.ts";
import { claudeMcpEntry, codexMcpTable } from "../agents/mcp-links.ts";
import { agentEnv } from "../agents/process.ts";
import { cliCommand, ensureCliKnown, localTools } from "../agents/tools.ts";
import { projectServers } from "../device/bindings.ts";
import { deviceConfig } from "../device/config.ts";
import { holdsAny } from "../device/folders.ts";
import { isUuid, randomId } from "../device/random-id.ts";
import { MCP_NAME, OLD_MCP_NAME } from "../domain/agents.ts";
import { modelFlags } from "../domain/models.ts";
import { SESSION_TOOL_NAMES } from "../domain/session-tools.ts";
import { cut, safeText } from "../domain/text.ts";
import type { Agent, Session, Task } from "../domain/types.ts";
import { localOrigin, mcpUrl } from "../process/address.ts";
import { codexHookSettings, writeCodexHook } from "./codex-hook.ts";

// What an agent is started with so that it works for the planner without any setting up: its first message, the
// planner's MCP server with the session's token, hooks that tell what it does, and where to report what it used.

type Kind = "start" | "resume" | "changes";

type Launch = { scripts: string; session: Session; task: Task; kind: Kind; token: string; folder: string };

type LaunchMaterial = {
  /** The command line that starts the agent. */
  command: string;
  /** Claude Code's conversation; Codex gives its own an id later. */
  conversation: string | null;
  /** For `openTerminal`. */
  env?: Record<string, string>;
  after?: string;
};

/** Writes the files that the agent reads and answers how to start it. */
export async function launchMaterial(launch: Launch): Promise<LaunchMaterial> {
  if (launch.session.agent === "claude") return claudeMaterial(launch);
  // Without its hooks nobody would hear of the end of a session that starts right after this server.
  await ensureCliKnown("codex");
  return codexMaterial(launch);
}

/** Sessions that the planner started are known by how this begins: scans for others look for these words. */
export function firstPrompt({ key, title }: Task, sessionId: string, kind: Kind = "start"): string {
  const name = safeText(title, 200) || safeText(key, 20);
  const opening = `Tavrenly task ${key}, session ${sessionId}`;
  const call = `Call the ${MCP_NAME} MCP tool start_task with task ${key} and session ${sessionId}`;
  const message =
    kind === "changes"
      ? `${opening}: the user reviewed your work and wrote back. ${call} to read it, then follow the instructions it returns.`
      : `${opening}. ${call}, then follow the instructions it returns.`;
  return `Task title: ${name}. Use the task title as the session name. ${safeText(message)}`;
}

/** All that an agent in the cloud gets to know: it can't ask the planner. */
export function cloudPrompt({ key, title, description, doneWhen, subtasks }: Task): string {
  const parts = [
    `Task ${key}: ${title}`,
    description.trim(),
    doneWhen.length > 0 && ["Done when:", ...doneWhen.map((item) => `- ${item}`)].join("\n"),
    subtasks.length > 0 &&
      ["Sub-tasks:", ...subtasks.map(({ done, title }) => `- [${done ? "x" : " "}] ${title}`)].join("\n"),
    `Work on a new branch named agent/${key.toLowerCase()} and open a pull request when it's ready for review. This task comes from Tavrenly, which you can't reach from here, so don't look for its tools.`,
  ];
  return cut(parts.filter(Boolean).join("\n\n"), 6000);
}

const bearer = (token: string) => ({ Authorization: `Bearer ${token}` });
const hookBase = (sessionId: string) => `${localOrigin()}/api/sessions/${sessionId}`;

/** Whether the agent's tool has at least this version; null when that can't be read. */
function hasVersion(agent: Agent, wanted: readonly number[]): boolean | null {
  const version = localTools()[agent].cli?.version.split(/[.+-]/, wanted.length).map(Number);
  if (!version || version.length < wanted.length || version.some(Number.isNaN)) return null;
  const differs = wanted.findIndex((part, at) => part !== version[at]);
  return differs < 0 || version[differs]! > wanted[differs]!;
}

const claudeHasHttpHooks = () => hasVersion("claude", [2, 1, 84]) ?? true;
const codexHasHooks = () => hasVersion("codex", [0, 150]) ?? false;

const telemetryInEnv = () =>
  Object.entries(agentEnv()).some(([name, value]) => value && TELEMETRY_VAR.test(name));

const telemetryEnv = (token: string) => ({
  OTEL_EXPORTER_OTLP_METRICS_HEADERS: `Authorization=Bearer ${token}`,
  OTEL_EXPORTER_OTLP_METRICS_TEMPORALITY_PREFERENCE: "delta",
  OTEL_METRIC_EXPORT_INTERVAL: "30000",
});

function claudeMaterial({ scripts, session, task, kind, token, folder }: Launch): LaunchMaterial {
  const known = kind !== "changes" && isUuid(session.cliSessionId) ? session.cliSessionId : null;
  const conversation = known ?? randomUUID();
  const chosen = projectServers(task.projectId);
  const mcp = join(scripts, "mcp.json");
  writeJson(mcp, {
    mcpServers: {
      ...(chosen && claudeServers(folder, chosen)),
      // Set up under its old name too, the planner would answer as the user's own agent: nothing listens there.
      ...(!chosen &&
        claudeMcpEntry(OLD_MCP_NAME) && {
          [OLD_MCP_NAME]: { type: "http", url: "http://127.0.0.1:9/renamed" },
        }),
      [MCP_NAME]: { type: "http", url: mcpUrl(), headers: bearer(token) },
    },
  });
  const settings = join(scripts, `settings-${conversation}.json`);
  writeJson(settings, claudeSettings(session.id, task, conversation, token));

  const name = safeText(`${task.key} ${task.title}`, 80);
  return {
    command: [
      `${cliCommand("claude")}${modelFlags(task.modelSettings)}`,
      `--mcp-config "${mcp}"`,
      ...(chosen ? ["--strict-mcp-config"] : []),
      `--settings "${settings}"`,
      `--allowedTools ${SESSION_TOOL_NAMES.join(",")}`,
      kind === "resume" && known
        ? `--resume ${conversation}`
        : `--session-id ${conversation} -n "${name}" "${firstPrompt(task, session.id, kind)}"`,
    ].join(" "),
    conversation,
  };
}

function claudeSettings(sessionId: string, { modelSettings }: Task, conversation: string, token: string) {
  const speed = modelSettings?.speed;
  const measured = !telemetryInEnv() && !claudeTelemetrySet();
  return {
    ...(speed && { fastMode: speed === "fast" }),
    ...(measured && {
      env: {
        CLAUDE_CODE_ENABLE_TELEMETRY: "1",
        OTEL_METRICS_EXPORTER: "otlp",
        OTEL_EXPORTER_OTLP_METRICS_PROTOCOL: "http/json",
        OTEL_EXPORTER_OTLP_METRICS_ENDPOINT: `${hookBase(sessionId)}/usage?cli=${conversation}`,
        ...telemetryEnv(token),
        OTEL_METRICS_INCLUDE_ACCOUNT_UUID: "false",
      },
    }),
    hooks: claudeHooks(sessionId, conversation, token),
  };
}

const NOTIFICATIONS =
  "permission_prompt|idle_prompt|elicitation_dialog|agent_needs_input|quota_auto_resume_fired";

function claudeHooks(sessionId: string, conversation: string, token: string) {
  const overHttp = claudeHasHttpHooks();
  const hook = (route: string, withBody: boolean, timeout = 10, matcher?: string) => {
    const url = `${hookBase(sessionId)}/${route}${route.includes("?") ? "&" : "?"}cli=${conversation}`;
    const body = withBody ? '-H "Content-Type: application/json" --data-binary @- ' : "";
    const entry = overHttp
      ? { type: "http", url, headers: bearer(token), timeout }
      : {
          type: "command",
          timeout: 10,
          command: `curl -s -m 5 -o NUL -X POST -H "Authorization: Bearer ${token}" ${body}"${url}"`,
        };
    return [{ ...(matcher && { matcher }), hooks: [entry] }];
  };
  // While it plans it asks for the planner's own tools too, whatever its command line allows.
  const asked = deviceConfig().remoteAnswers ? undefined : `mcp__${MCP_NAME}__.*`;
  return {
    // It says whether the terminal goes on with another conversation.
    SessionEnd: hook("ended", true),
    Stop: hook("signal?kind=stop", true),
    StopFailure: hook("signal?kind=failure", true),
    Notification: hook("signal?kind=notify", true, 10, NOTIFICATIONS),
    UserPromptSubmit: hook("signal?kind=prompt", false),
    PostToolUse: hook("signal?kind=tool", false),
    // Only over HTTP can an answer come back.
    ...(overHttp && { PermissionRequest: hook("permission", true, 660, asked) }),
  };
}

/** A setting of Codex as an argument. It takes the value as TOML. */
const override = (setting: string) => `-c "${setting.replaceAll('"', '\\"')}"`;

function codexMaterial({ scripts, session, task, kind, token, folder }: Launch): LaunchMaterial {
  const base = hookBase(session.id);
  const auth = writeHeaderFile(scripts, token);
  const hook = codexHasHooks() ? writeCodexHook() : null;
  const measured = codexHasHooks() && !telemetryInEnv() && !codexTelemetrySet();
  const metrics = `otel.metrics_exporter={otlp-http={endpoint="${base}/usage",protocol="json"}}`;
  return {
    command: [
      `${cliCommand("codex")}${modelFlags(task.modelSettings)}`,
      ...codexServers(task, folder),
      ...turnNotice(auth, `${base}/signal?kind=turn`),
      ...(hook ? codexHookSettings(hook).map(override) : []),
      ...(measured ? [override(metrics)] : []),
      kind === "resume" && isUuid(session.cliSessionId)
        ? `resume ${session.cliSessionId}`
        : `"${firstPrompt(task, session.id, kind)}"`,
    ].join(" "),
    conversation: null,
    env: { TAVRENLY_HOOK_URL: base, TAVRENLY_HOOK_AUTH: auth, ...(measured && telemetryEnv(token)) },
    ...(hook && { after: `call "${hook}" ended` }),
  };
}

function codexServers({ projectId }: Task, folder: string): string[] {
  const chosen = projectServers(projectId);
  const off = [
    ...(codexMcpTable(OLD_MCP_NAME) ? [OLD_MCP_NAME] : []),
    ...(chosen ? codexServersOff(folder, chosen) : []),
  ];
  const settings = [
    `${MCP_NAME}.url="${mcpUrl()}"`,
    `${MCP_NAME}.bearer_token_env_var="OMBRISK_TOKEN"`,
    // What the user's own configuration may send with it would sign the agent in as the user.
    `${MCP_NAME}.http_headers={}`,
    `${MCP_NAME}.env_http_headers={}`,
    `${MCP_NAME}.enabled=true`,
    // It would ask its user for each of the planner's tools.
    `${MCP_NAME}.default_tools_approval_mode="approve"`,
    ...off.map((name) => `${name}.enabled=false`),
  ];
  return settings.map((setting) => `-c mcp_servers.${setting}`);
}

/** The token for curl, which reads it from a file so that it shows in no list of processes. */
function writeHeaderFile(scripts: string, token: string): string {
  for (const name of readdirSync(scripts)) if (name.endsWith(".auth")) rmSync(join(scripts, name));
  const file = join(scripts, `hooks-${randomId().slice(0, 8)}.auth`);
  writeFileSync(file, `Authorization: Bearer ${token}\n`, { mode: 0o600 });
  return file;
}

/** Codex runs this program at the end of each turn, with what happened as its last argument. */
function turnNotice(auth: string, url: string): string[] {
  if (holdsAny(auth, ["'", '"', "%", "$", "`", "!"])) return [];
  const json = "Content-Type: application/json";
  const words = ["curl", "-s", "-m", "5", "-o", "NUL", "-H", `@${auth}`, "-H", json, url, "--data-raw"];
  return [override(`notify=[${words.map((word) => `'${word}'`).join(",")}]`)];
}

function writeJson(file: string, value: object): void {
  writeFileSync(file, JSON.stringify(value, null, 2), { mode: 0o600 });
}
