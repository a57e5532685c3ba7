import { readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { projectServers } from "../../device/bindings.ts";
import { deviceConfig } from "../../device/config.ts";
import { holdsAny } from "../../device/folders.ts";
import { isUuid, randomId } from "../../device/random-id.ts";
import { codexEnvProblem, MCP_NAME, noCloudText, OLD_MCP_NAME } from "../../domain/agents.ts";
import { amountOf, readJson, recordOf, recordsOf } from "../../domain/json.ts";
import { cut, safeText } from "../../domain/text.ts";
import type { ModelSelection, Task } from "../../domain/types.ts";
import { mcpUrl } from "../../process/address.ts";
import { type CloudTasks, isAtLeast, type Launch, type LaunchMaterial } from "../launch-material.ts";
import { execLine, runCommand } from "../process.ts";
import { hookSettings, REVIEW_HOOKS, writeCodexHook } from "./hooks.ts";
import { codexServersOff, isTelemetrySet, mcpEntry } from "./settings.ts";

/** Without its hooks nobody would hear of the end of a session that starts right after this server. */
export const needsVersion = true;
export const keepsFor = null;

export const appLink = {
  start: (path: string, prompt: string) => `codex://new?${new URLSearchParams({ path, prompt })}`,
  resume: () => "codex://launch",
};

/** A setting of Codex as an argument. It takes the value as TOML. */
const override = (setting: string) => `-c "${setting.replaceAll('"', '\\"')}"`;

export function material(launch: Launch): LaunchMaterial {
  const { tool, version, model, scripts, session, task, kind, token, folder, prompt, hooks } = launch;
  const auth = writeHeaderFile(scripts, token);
  const hasHooks = isAtLeast([0, 150], version) ?? false;
  const hook = hasHooks ? writeCodexHook() : null;
  const telemetry = hasHooks && !isTelemetrySet() ? launch.telemetry : null;
  const metrics = `otel.metrics_exporter={otlp-http={endpoint="${hooks}/usage",protocol="json"}}`;
  return {
    command: [
      tool + modelFlags(model),
      ...serversFor(task, folder),
      ...turnNotice(auth, `${hooks}/signal?kind=turn`),
      ...(hook ? hookSettings(hook).map(override) : []),
      ...(telemetry ? [override(metrics)] : []),
      kind === "resume" && isUuid(session.cliSessionId) ? `resume ${session.cliSessionId}` : `"${prompt}"`,
    ].join(" "),
    conversation: null,
    env: { TAVRENLY_HOOK_URL: hooks, TAVRENLY_HOOK_AUTH: auth, ...telemetry },
    ...(hook && { after: `call "${hook}" ended` }),
    ...(hook && !deviceConfig().codexHooksSeen && { hint: REVIEW_HOOKS }),
  };
}

export function modelFlags(choice: ModelSelection | null): string {
  if (!choice) return "";
  const { model, effort, speed } = choice;
  const level = effort ? ` -c model_reasoning_effort=${effort}` : "";
  return ` -c model=${model}${level}${speed ? ` -c service_tier=${speed}` : ""}`;
}

function serversFor({ projectId }: Task, folder: string): string[] {
  const chosen = projectServers(projectId);
  const off = [
    ...(mcpEntry(OLD_MCP_NAME) ? [OLD_MCP_NAME] : []),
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
  writeFileSync(file, /* not translated */ `Authorization: Bearer ${token}\n`, { mode: 0o600 });
  return file;
}

/** Codex runs this program at the end of each turn, with what happened as its last argument. */
function turnNotice(auth: string, url: string): string[] {
  if (holdsAny(auth, ["'", '"', "%", "$", "`", "!"])) return [];
  const json = "Content-Type: application/json";
  const words = ["curl", "-s", "-m", "5", "-o", "NUL", "-H", `@${auth}`, "-H", json, url, "--data-raw"];
  return [override(`notify=[${words.map((word) => `'${word}'`).join(",")}]`)];
}

const TASK_LINK = /https:\/\/chatgpt\.com\/codex\/tasks\/[\w-]+/;

const tasks: CloudTasks = {
  async areKnown(tool) {
    const { stderr } = await execLine(`${tool} cloud --help`, { timeout: 15_000 });
    return !lacksCommand(stderr);
  },
  problem(project) {
    const environment = project?.codexEnv?.trim();
    if (!environment) {
      return `Pick the Codex cloud environment ${project?.name ?? "this task"} runs in first: its label from chatgpt.com/codex/settings/environments.`;
    }
    const problem = codexEnvProblem(environment);
    return problem && `The Codex cloud environment can't go on a command line. ${problem}`;
  },
  isLink: (url): url is string => url !== null && TASK_LINK.exec(url)?.[0] === url,
  async send(tool, input, cwd, project) {
    const environment = project!.codexEnv!.trim();
    const line = `${tool} cloud exec --env "${environment}" -`;
    const { code, stdout, stderr } = await execLine(line, { cwd, input, timeout: 120_000 });
    const url = TASK_LINK.exec(stdout)?.[0];
    if (code === 0 && url) {
      return { url, started: `Codex cloud took it on in the ${safeText(environment, 100)} environment` };
    }
    const lastLine = (output: string) => output.trim().split("\n").at(-1);
    const said = lacksCommand(stderr) ? noCloudText("codex") : lastLine(stderr) || lastLine(stdout);
    return { url, problem: said || `codex cloud exec stopped (${code})` };
  },
  async look(tool) {
    const listed = await runCommand(`${tool} cloud list --json --limit 20`, 60_000);
    const tasks = recordsOf(recordOf(readJson(listed))?.tasks);
    return (link) => {
      const task = tasks.find(({ url, id }) => url === link || (id && link.endsWith(`/${id}`)));
      if (task?.status === "error") return { problem: "Codex cloud couldn't finish it" };
      const isReady = task?.status === "ready" || task?.status === "applied";
      return isReady ? { summary: summaryOf(task) } : null;
    };
  },
};

export const cloud = { page: "https://chatgpt.com/codex", tasks };

/** What Codex says to a command that it doesn't know. */
const lacksCommand = (errors: string) => errors.includes("unrecognized subcommand");

function summaryOf({ title, summary }: Record<string, unknown>): string {
  const { files_changed, lines_added, lines_removed } = recordOf(summary) ?? {};
  const [files, added, removed] = [files_changed, lines_added, lines_removed].map((count) =>
    amountOf(count, Number.MAX_SAFE_INTEGER),
  );
  const name = typeof title === "string" ? cut(title, 300) : "";
  if (!files) return name ? `Codex cloud finished: ${name}` : "Codex cloud finished";
  if (!name) {
    return files === 1
      ? `Codex cloud finished, +${added} −${removed} in 1 file`
      : `Codex cloud finished, +${added} −${removed} in ${files} files`;
  }
  return files === 1
    ? `Codex cloud finished: ${name}, +${added} −${removed} in 1 file`
    : `Codex cloud finished: ${name}, +${added} −${removed} in ${files} files`;
}
