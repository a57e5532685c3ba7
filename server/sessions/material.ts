/* not translated */
import { DRIVERS } from "../agents/driver.ts";
import { type Launch, type LaunchMaterial, TELEMETRY_VAR } from "../agents/launch-material.ts";
import { agentEnv } from "../agents/process.ts";
import { cliCommand, ensureCliKnown, localTools } from "../agents/tools.ts";
import { MCP_NAME } from "../domain/agents.ts";
import { checkedModelSelection } from "../domain/models.ts";
import { cut, safeText } from "../domain/text.ts";
import type { Task } from "../domain/types.ts";
import { localOrigin } from "../process/address.ts";

// What an agent is started with so that it works for the planner without any setting up: its first message, the
// planner's MCP server with the session's token, hooks that tell what it does, and where to report what it used.

type Given = Pick<Launch, "scripts" | "session" | "task" | "kind" | "token" | "folder">;

/** Writes the files that the agent reads and answers how to start it. */
export async function launchMaterial(given: Given): Promise<LaunchMaterial> {
  const { session, task, kind, token } = given;
  const { id, agent } = session;
  const { needsVersion, material } = DRIVERS[agent].launch;
  if (needsVersion) await ensureCliKnown(agent);
  const telemetryInEnv = Object.entries(agentEnv()).some(
    ([name, value]) => value && TELEMETRY_VAR.test(name),
  );
  return material({
    ...given,
    tool: cliCommand(agent),
    version: localTools()[agent].cli?.version,
    model: checkedModelSelection(task.modelSettings),
    prompt: firstPrompt(task, id, kind),
    hooks: `${localOrigin()}/api/sessions/${id}`,
    telemetry: telemetryInEnv
      ? null
      : {
          OTEL_EXPORTER_OTLP_METRICS_HEADERS: `Authorization=Bearer ${token}`,
          OTEL_EXPORTER_OTLP_METRICS_TEMPORALITY_PREFERENCE: "delta",
          OTEL_METRIC_EXPORT_INTERVAL: "30000",
        },
  });
}

/** Sessions that the planner started are known by how this begins: scans for others look for these words. */
export function firstPrompt({ key, title }: Task, sessionId: string, kind: Launch["kind"] = "start"): string {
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
