import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { agentFiles, slashed } from "./agent-files.testing.ts";
import { claudeServers, isTelemetrySet as claudeTelemetrySet } from "./claude/settings.ts";
import { codexServersOff, isTelemetrySet as codexTelemetrySet } from "./codex/settings.ts";
import { agentExtras, folderExtras, serverChoices, sortReported } from "./extras.ts";

let files: ReturnType<typeof agentFiles>;
let repository: string;

beforeEach(() => {
  files = agentFiles();
  repository = join(files.folder, "repository");
});
afterEach(() => vi.unstubAllEnvs());

test("an agent's own extras are listed, without the planner's server and what is switched off", () => {
  expect(agentExtras("claude")).toEqual({ mcp: [], plugins: [], skills: 0, hooks: [] });
  files.write("claude/.claude.json", {
    mcpServers: { docs: {}, tavrenly: {}, ombrisk: {}, "a b": {}, alpha: {} },
  });
  files.write("claude/settings.json", {
    enabledPlugins: { "review@market": true, "old@market": false, "odd@market": "true" },
    hooks: { Stop: [{}], Notification: [] },
  });
  files.write("claude/skills/one/SKILL.md", "");
  files.write("claude/skills/two/README.md", "");
  expect(agentExtras("claude")).toEqual({
    mcp: ["alpha", "docs"],
    plugins: ["review"],
    skills: 1,
    hooks: ["Stop"],
  });

  files.write(
    "codex/config.toml",
    `[mcp_servers.files]\r\ncommand = "x"\r\n[mcp_servers.files.env]\r\nenabled = false
[mcp_servers."my.server"]
  [mcp_servers.off]
  enabled = false
[mcp_servers.tavrenly]
[[hooks.Stop]]
`,
  );
  files.write("codex/hooks.json", { hooks: { SessionStart: [], version: 1 } });
  expect(agentExtras("codex")).toEqual({
    mcp: ["files", "my.server"],
    plugins: [],
    skills: 0,
    hooks: ["SessionStart", "Stop"],
  });
  expect(codexServersOff(repository, [])).toEqual(["files"]);
  expect(codexServersOff(repository, ["files"])).toEqual([]);
});

test("a folder's servers are a choice once the user approved them, and its own word on one counts first", () => {
  files.write("repository/.mcp.json", {
    mcpServers: { shared: { from: "folder" }, barred: {}, both: { from: "folder" } },
  });
  files.write("repository/.claude/settings.json", { enabledPlugins: { "lint@team": true } });
  files.write("repository/.codex/config.toml", "[mcp_servers.local]\n");
  files.write("repository/AGENTS.md", "");
  files.write("repository/.claude/CLAUDE.md", "");
  const approvals = () =>
    folderExtras(repository).servers.claude[0]!.listed.map(({ name, approved }) => [name, approved]);
  expect(approvals()).toEqual([
    ["barred", null],
    ["both", null],
    ["shared", null],
  ]);
  expect(serverChoices(repository).claude).toEqual([]);

  files.write("claude/settings.json", { disabledMcpjsonServers: ["barred", 1] });
  files.write("repository/.claude/settings.local.json", { enableAllProjectMcpServers: true });
  const own = { mcpServers: { mine: { from: "entry" }, both: { from: "entry" } } };
  files.write("claude/.claude.json", {
    mcpServers: { mine: { from: "user" }, users: { from: "user" } },
    projects: { [slashed(repository).toUpperCase()]: own },
  });
  expect(folderExtras(repository)).toEqual({
    servers: {
      claude: [
        {
          text: "Claude Code MCP servers from .mcp.json: {0}",
          listed: [
            { name: "barred", approved: false },
            { name: "both", approved: true },
            { name: "shared", approved: true },
          ],
        },
        {
          text: "Claude Code MCP servers for this folder: {0}",
          listed: [{ name: "both" }, { name: "mine" }],
        },
      ],
      codex: [{ text: "Codex MCP servers: {0}", listed: [{ name: "local" }] }],
    },
    skills: 0,
    hooks: [],
    plugins: ["lint"],
    instructions: ["CLAUDE.md", "AGENTS.md"],
  });
  expect(serverChoices(repository)).toEqual({
    claude: ["both", "mine", "shared", "users"],
    codex: ["local"],
  });
  expect(serverChoices(null)).toEqual({ claude: ["mine", "users"], codex: [] });
  expect(claudeServers(repository, ["users", "both", "shared", "barred", "mine", "constructor"])).toEqual({
    both: { from: "entry" },
    mine: { from: "entry" },
    shared: { from: "folder" },
    users: { from: "user" },
  });
});

test("telemetry that the user or the computer's owner has set up is seen", () => {
  expect([claudeTelemetrySet(), codexTelemetrySet()]).toEqual([false, false]);
  files.write("claude/settings.json", { env: { OTEL_SERVICE_NAME: "x" } });
  files.write("codex/config.toml", '[otel]\n  metrics_exporter = "none"\n');
  expect([claudeTelemetrySet(), codexTelemetrySet()]).toEqual([false, true]);
  files.write("claude/settings.json", { env: { OTEL_METRICS_EXPORTER: "" } });
  expect(claudeTelemetrySet()).toBe(true);
  files.write("claude/settings.json", {});
  files.write("programs/ClaudeCode/managed-settings.json", { otelHeadersHelper: "/bin/headers" });
  expect(claudeTelemetrySet()).toBe(true);
});

test("the servers that an agent reports are told apart by where they come from", () => {
  const reported = [
    "tavrenly",
    "files",
    "claude_ai_Team_Notes",
    "claude.ai Gmail",
    "plugin_docs_search",
    "plugin:x:y",
  ];
  expect(sortReported([...reported, "files", "bad name!"], ["docs"])).toEqual({
    own: ["files"],
    account: ["Gmail", "Team Notes"],
    plugins: ["docs", "x_y"],
  });
});
