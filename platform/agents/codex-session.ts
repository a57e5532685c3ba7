import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { appendFileSync, globSync, mkdirSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { parseArgs } from "node:util";
import { runHook } from "./hooks.ts";
import { work } from "./session.ts";
import { tomlValue } from "./toml.ts";

// biome-ignore lint/suspicious/noExplicitAny: settings hold whatever the command line says
type Settings = Record<string, any>;

/** Codex in a terminal, as its command line sets it up. */
export async function converse(args: string[]): Promise<void> {
  const { values, positionals } = parseArgs({
    args,
    allowPositionals: true,
    options: { config: { type: "string", short: "c", multiple: true } },
  });
  const settings = settingsOf(values.config ?? []);
  const server = settings.mcp_servers?.tavrenly;
  if (!server) return;
  const [first = "", resumed] = positionals;
  const isResumed = first === "resume" && resumed !== undefined;
  const id = isResumed ? resumed : randomUUID();

  const sessions = join(process.env.CODEX_HOME || join(homedir(), ".codex"), "sessions");
  const [known] = globSync(join(sessions, "*/*/*", `rollout-*${id}.jsonl`));
  const now = new Date().toISOString();
  const folder = join(sessions, ...now.slice(0, 10).split("-"));
  const transcript = known ?? join(folder, `rollout-${now.slice(0, 19).replaceAll(":", "-")}-${id}.jsonl`);
  const write = (type: string, payload: object) =>
    appendFileSync(transcript, `${JSON.stringify({ timestamp: now, type, payload })}\n`);
  if (!known) {
    mkdirSync(folder, { recursive: true });
    write("session_meta", {
      id,
      cwd: process.cwd(),
      source: "cli",
      originator: "codex_cli_rs",
      timestamp: now,
    });
  }

  await work({
    agent: "codex",
    prompt: isResumed ? null : first,
    memory: known ? readFileSync(known, "utf8") : "",
    mcp: {
      url: server.url,
      headers: { Authorization: `Bearer ${process.env[server.bearer_token_env_var]}` },
    },
    mayCall: server.default_tools_approval_mode === "approve",
    metrics: settings.otel && {
      url: settings.otel.metrics_exporter["otlp-http"].endpoint,
      headers: process.env.OTEL_EXPORTER_OTLP_METRICS_HEADERS,
      name: "codex.turn.token_usage",
      attribute: "token_type",
    },
    remember(who, text) {
      if (who === "user") {
        write("response_item", { type: "message", role: "developer", content: "Rules. ".repeat(12_000) });
        write("response_item", { type: "message", role: "user", content: [{ type: "input_text", text }] });
        write("event_msg", { type: "task_started" });
      } else write("event_msg", { type: "task_complete" });
    },
    async tell(event, about = {}) {
      const body = JSON.stringify({ session_id: id, cwd: process.cwd(), hook_event_name: event, ...about });
      // Each conversation gets its name in a hidden one, whose only turn is told as well.
      const thread = { SessionStart: randomUUID(), Stop: id }[event];
      if (thread && settings.notify) {
        const [program, ...words] = settings.notify;
        const turn = JSON.stringify({ type: "agent-turn-complete", "thread-id": thread });
        await once(spawn(program, [...words, turn], { stdio: "ignore" }), "exit").catch(() => {});
      }
      const hooks: Settings[] = settings.hooks?.[event]?.flatMap((group: Settings) => group.hooks) ?? [];
      let answer = "";
      for (const hook of hooks) answer += await runHook(hook.commandWindows, body);
      return answer;
    },
  });
}

/** `-c a.b=VALUE`: a value that isn't TOML is taken as plain text, so a mistake in one shows only where it is used. */
function settingsOf(overrides: string[]): Settings {
  const settings: Settings = {};
  for (const override of overrides) {
    const [, path = "", text = ""] = /^([^=]+)=(.*)$/s.exec(override) ?? [];
    const names = path.split(".");
    let table = settings;
    for (const name of names.slice(0, -1)) table = table[name] ??= {};
    table[names.at(-1)!] = tomlValue(text) ?? text;
  }
  return settings;
}
