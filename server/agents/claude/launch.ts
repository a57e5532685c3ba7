/* not translated */
import { randomUUID } from "node:crypto";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { projectServers } from "../../device/bindings.ts";
import { deviceConfig } from "../../device/config.ts";
import { isUuid } from "../../device/random-id.ts";
import { MCP_NAME, OLD_MCP_NAME } from "../../domain/agents.ts";
import { SESSION_TOOL_NAMES } from "../../domain/session-tools.ts";
import { safeText } from "../../domain/text.ts";
import { mcpUrl } from "../../process/address.ts";
import type { Launch, LaunchMaterial } from "../driver.ts";
import { hookBase, isAtLeast, telemetryEnv, telemetryInEnv } from "../launching.ts";
import { claudeMcpEntry, claudeServers, claudeTelemetrySet } from "./settings.ts";

export function launch(launch: Launch): LaunchMaterial {
  const { tool, scripts, session, task, kind, token, folder, prompt } = launch;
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
  writeJson(settings, settingsFor(launch, conversation));

  const name = safeText(`${task.key} ${task.title}`, 80);
  return {
    command: [
      tool,
      `--mcp-config "${mcp}"`,
      ...(chosen ? ["--strict-mcp-config"] : []),
      `--settings "${settings}"`,
      `--allowedTools ${SESSION_TOOL_NAMES.join(",")}`,
      kind === "resume" && known
        ? `--resume ${conversation}`
        : `--session-id ${conversation} -n "${name}" "${prompt}"`,
    ].join(" "),
    conversation,
  };
}

function settingsFor(launch: Launch, conversation: string) {
  const { session, task, token } = launch;
  const speed = task.modelSettings?.speed;
  const measured = !telemetryInEnv() && !claudeTelemetrySet();
  return {
    ...(speed && { fastMode: speed === "fast" }),
    ...(measured && {
      env: {
        CLAUDE_CODE_ENABLE_TELEMETRY: "1",
        OTEL_METRICS_EXPORTER: "otlp",
        OTEL_EXPORTER_OTLP_METRICS_PROTOCOL: "http/json",
        OTEL_EXPORTER_OTLP_METRICS_ENDPOINT: `${hookBase(session.id)}/usage?cli=${conversation}`,
        ...telemetryEnv(token),
        OTEL_METRICS_INCLUDE_ACCOUNT_UUID: "false",
      },
    }),
    hooks: hooksFor(launch, conversation),
  };
}

const NOTIFICATIONS =
  "permission_prompt|idle_prompt|elicitation_dialog|agent_needs_input|quota_auto_resume_fired";

function hooksFor({ session, token, version }: Launch, conversation: string) {
  const overHttp = isAtLeast([2, 1, 84], version) ?? true;
  const hook = (route: string, withBody: boolean, timeout = 10, matcher?: string) => {
    const url = `${hookBase(session.id)}/${route}${route.includes("?") ? "&" : "?"}cli=${conversation}`;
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

const bearer = (token: string) => ({ Authorization: `Bearer ${token}` });

function writeJson(file: string, value: object): void {
  writeFileSync(file, JSON.stringify(value, null, 2), { mode: 0o600 });
}
