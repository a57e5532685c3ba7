/* not translated */
import { readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { projectServers } from "../../device/bindings.ts";
import { deviceConfig } from "../../device/config.ts";
import { holdsAny } from "../../device/folders.ts";
import { isUuid, randomId } from "../../device/random-id.ts";
import { MCP_NAME, OLD_MCP_NAME } from "../../domain/agents.ts";
import type { Task } from "../../domain/types.ts";
import { mcpUrl } from "../../process/address.ts";
import type { Launch, LaunchMaterial } from "../driver.ts";
import { hookBase, isAtLeast, telemetryEnv, telemetryInEnv } from "../launching.ts";
import { hookSettings, REVIEW_HOOKS, writeHook } from "./hook.ts";
import { codexMcpTable, codexServersOff, codexTelemetrySet } from "./settings.ts";

/** A setting of Codex as an argument. It takes the value as TOML. */
const override = (setting: string) => `-c "${setting.replaceAll('"', '\\"')}"`;

export function launch(launch: Launch): LaunchMaterial {
  const { tool, version, scripts, session, task, kind, token, folder, prompt } = launch;
  const base = hookBase(session.id);
  const auth = writeHeaderFile(scripts, token);
  const hasHooks = isAtLeast([0, 150], version) ?? false;
  const hook = hasHooks ? writeHook() : null;
  const measured = hasHooks && !telemetryInEnv() && !codexTelemetrySet();
  const metrics = `otel.metrics_exporter={otlp-http={endpoint="${base}/usage",protocol="json"}}`;
  return {
    command: [
      tool,
      ...serversFor(task, folder),
      ...turnNotice(auth, `${base}/signal?kind=turn`),
      ...(hook ? hookSettings(hook).map(override) : []),
      ...(measured ? [override(metrics)] : []),
      kind === "resume" && isUuid(session.cliSessionId) ? `resume ${session.cliSessionId}` : `"${prompt}"`,
    ].join(" "),
    conversation: null,
    env: { TAVRENLY_HOOK_URL: base, TAVRENLY_HOOK_AUTH: auth, ...(measured && telemetryEnv(token)) },
    ...(hook && { after: `call "${hook}" ended` }),
    ...(hook && !deviceConfig().codexHooksSeen && { hint: REVIEW_HOOKS }),
  };
}

function serversFor({ projectId }: Task, folder: string): string[] {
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
