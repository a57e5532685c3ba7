import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Agent } from "../../server/domain/types.ts";

/** Whatever it is: nobody checks it. */
const KEY = `sk-made-up-${"0123456789".repeat(4)}`;

/** What the user has an agent do besides leaves this behind in their home folder. */
export const OWN_HOOK = "own-hook-ran";

/**
 * Signs an agent in by key and leads it to the model at `url`, as a user who has worked with it for a while and has
 * hooks and MCP servers of their own. Answers what it needs in its environment.
 */
export function setUp(agent: Agent, home: string, url: string): Record<string, string> {
  const write = (file: string, text: string) => {
    mkdirSync(join(home, file, ".."), { recursive: true });
    writeFileSync(join(home, file), text);
  };
  const hook = { type: "command", command: `touch ${join(home, OWN_HOOK)}` };
  const docs = { command: "cat", args: [] };
  write(".tmux.conf", "set -g default-size 160x50\nset -g remain-on-exit on\n");
  if (agent === "claude") {
    const approved = [KEY.slice(-20)];
    write(
      ".claude.json",
      JSON.stringify({
        hasCompletedOnboarding: true,
        customApiKeyResponses: { approved },
        mcpServers: { docs },
      }),
    );
    // Its automatic mode asks a second model.
    const permissions = { defaultMode: "default", disableAutoMode: "disable" };
    write(
      ".claude/settings.json",
      JSON.stringify({ permissions, hooks: { PostToolUse: [{ hooks: [hook] }] } }),
    );
    return {
      ANTHROPIC_BASE_URL: url,
      ANTHROPIC_API_KEY: KEY,
      CLAUDE_CODE_MAX_RETRIES: "1",
      DISABLE_TELEMETRY: "1",
      DISABLE_AUTOUPDATER: "1",
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: "1",
    };
  }
  const config = [
    'model_provider = "stub"',
    "check_for_update_on_startup = false",
    "[analytics]",
    "enabled = false",
    "[model_providers.stub]",
    'name = "stub"',
    `base_url = "${url}"`,
    'wire_api = "responses"',
    "requires_openai_auth = true",
    "request_max_retries = 1",
    "[mcp_servers.docs]",
    `command = "${docs.command}"`,
    "[[hooks.PostToolUse]]",
    `hooks = [{ type = "command", command = "${hook.command}" }]`,
    "",
  ];
  write(".codex/config.toml", config.join("\n"));
  const env = { ...process.env, HOME: home };
  execFileSync("codex", ["login", "--with-api-key"], {
    input: KEY,
    env,
    stdio: ["pipe", "ignore", "ignore"],
  });
  return {};
}
