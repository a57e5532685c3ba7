import { appendFileSync, mkdirSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { parseArgs } from "node:util";
import { noteOpen } from "./claude-agents.ts";
import { runHook } from "./hooks.ts";
import { work } from "./session.ts";

type Hook = { type: string; url: string; headers: Record<string, string>; command: string };
type Settings = {
  env?: Record<string, string>;
  hooks: Record<string, { matcher?: string; hooks: Hook[] }[]>;
};

/** Claude Code in a terminal, as its command line sets it up. It refuses options that it doesn't know. */
export async function converse(args: string[]): Promise<void> {
  const text = { type: "string" } as const;
  const { values, positionals } = parseArgs({
    args,
    allowPositionals: true,
    options: {
      model: text,
      effort: text,
      "mcp-config": text,
      "strict-mcp-config": { type: "boolean" },
      settings: text,
      allowedTools: text,
      "session-id": text,
      resume: text,
      name: { ...text, short: "n" },
      cloud: text,
      teleport: { type: "boolean" },
    },
  });
  const id = values.resume ?? values["session-id"];
  if (!id || !values["mcp-config"] || !values.settings) return;
  const { mcpServers } = readJson(values["mcp-config"]);
  const { env = {}, hooks }: Settings = readJson(values.settings);

  const folder = join(
    process.env.CLAUDE_CONFIG_DIR || join(homedir(), ".claude"),
    "projects",
    process.cwd().replace(/[^a-zA-Z0-9]/g, "-"),
  );
  const transcript = join(folder, `${id}.jsonl`);
  mkdirSync(folder, { recursive: true });
  noteOpen(id, values.name);

  await work({
    agent: "claude",
    prompt: positionals[0] ?? null,
    memory: values.resume ? readFileSync(transcript, "utf8") : "",
    mcp: mcpServers.tavrenly,
    mayCall: Boolean(values.allowedTools?.includes("mcp__tavrenly__")),
    metrics: env.OTEL_EXPORTER_OTLP_METRICS_ENDPOINT
      ? {
          url: env.OTEL_EXPORTER_OTLP_METRICS_ENDPOINT,
          headers: env.OTEL_EXPORTER_OTLP_METRICS_HEADERS,
          name: "claude_code.token.usage",
          attribute: "type",
        }
      : null,
    remember(type, content) {
      const message = type === "user" ? { content } : { content, stop_reason: "end_turn" };
      const entry = {
        type,
        cwd: process.cwd(),
        timestamp: new Date().toISOString(),
        entrypoint: "cli",
        message,
      };
      appendFileSync(transcript, `${JSON.stringify(entry)}\n`);
    },
    async tell(event, about = {}) {
      const said = {
        session_id: id,
        transcript_path: transcript,
        cwd: process.cwd(),
        hook_event_name: event,
      };
      const kind = String(about.notification_type ?? about.tool_name ?? "");
      const groups = hooks[event]?.filter(
        ({ matcher }) => !matcher || new RegExp(`^(${matcher})$`).test(kind),
      );
      const body = JSON.stringify({ ...said, ...about });
      let answer = "";
      for (const hook of groups?.flatMap((group) => group.hooks) ?? []) {
        answer += hook.type === "http" ? await post(hook, body) : await runHook(hook.command, body);
      }
      return answer;
    },
  });
}

const readJson = (file: string) => JSON.parse(readFileSync(file, "utf8"));

/** A hook that can't be reached stops nothing. */
async function post({ url, headers }: Hook, body: string): Promise<string> {
  const sent = { method: "POST", headers: { ...headers, "content-type": "application/json" }, body };
  return fetch(url, sent).then(
    (response) => response.text(),
    () => "",
  );
}
