/* not translated */
import { randomUUID } from "node:crypto";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { projectServers } from "../../device/bindings.ts";
import { isUuid } from "../../device/random-id.ts";
import { MCP_NAME, OLD_MCP_NAME } from "../../domain/agents.ts";
import { SESSION_TOOL_NAMES } from "../../domain/session-tools.ts";
import { safeText } from "../../domain/text.ts";
import type { ModelSelection } from "../../domain/types.ts";
import { mcpUrl } from "../../process/address.ts";
import type { Launch, LaunchMaterial } from "../launch-material.ts";
import { hooksFor } from "./hooks.ts";
import { claudeServers, isTelemetrySet, mcpEntry } from "./settings.ts";

export const needsVersion = false;
export const keepsFor = 30 * 24 * 3_600_000;

export const appLink = {
  start: (folder: string, prompt: string) =>
    `claude://code/new?${new URLSearchParams({ folder, q: prompt })}`,
  resume: (conversation: string | null) =>
    conversation ? `claude://resume?session=${conversation}` : "claude://code/needs-input",
};

export const cloud = { page: "https://claude.ai/code", send: "--cloud" };

export function material(launch: Launch): LaunchMaterial {
  const { tool, model, scripts, session, task, kind, token, folder, prompt } = launch;
  const known = kind !== "changes" && isUuid(session.cliSessionId) ? session.cliSessionId : null;
  const conversation = known ?? randomUUID();
  const chosen = projectServers(task.projectId);
  const headers = { Authorization: `Bearer ${token}` };
  const mcp = writeJson(scripts, "mcp.json", {
    mcpServers: {
      ...(chosen && claudeServers(folder, chosen)),
      // Set up under its old name too, the planner would answer as the user's own agent: nothing listens there.
      ...(!chosen &&
        mcpEntry(OLD_MCP_NAME) && { [OLD_MCP_NAME]: { type: "http", url: "http://127.0.0.1:9/renamed" } }),
      [MCP_NAME]: { type: "http", url: mcpUrl(), headers },
    },
  });
  const settings = writeJson(scripts, `settings-${conversation}.json`, settingsFor(launch, conversation));

  const name = safeText(`${task.key} ${task.title}`, 80);
  return {
    command: [
      tool + modelFlags(model),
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

/** It takes the speed from its settings instead. */
export function modelFlags(model: ModelSelection | null): string {
  if (!model) return "";
  return ` --model ${model.model}${model.effort ? ` --effort ${model.effort}` : ""}`;
}

function settingsFor(launch: Launch, conversation: string) {
  const { model, hooks, telemetry } = launch;
  return {
    ...(model?.speed && { fastMode: model.speed === "fast" }),
    ...(telemetry &&
      !isTelemetrySet() && {
        env: {
          CLAUDE_CODE_ENABLE_TELEMETRY: "1",
          OTEL_METRICS_EXPORTER: "otlp",
          OTEL_EXPORTER_OTLP_METRICS_PROTOCOL: "http/json",
          OTEL_EXPORTER_OTLP_METRICS_ENDPOINT: `${hooks}/usage?cli=${conversation}`,
          ...telemetry,
          OTEL_METRICS_INCLUDE_ACCOUNT_UUID: "false",
        },
      }),
    hooks: hooksFor(launch, conversation),
  };
}

function writeJson(folder: string, name: string, value: object): string {
  const file = join(folder, name);
  writeFileSync(file, JSON.stringify(value, null, 2), { mode: 0o600 });
  return file;
}
