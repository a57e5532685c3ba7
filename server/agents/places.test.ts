import { homedir } from "node:os";
import { join, normalize } from "node:path";
import { expect, test, vi } from "vitest";
import { appSessions, transcripts } from "./claude/conversations.ts";
import { configFile as claudeConfigFile, dir as claudeDir } from "./claude/settings.ts";
import { configFile as codexConfigFile, dir as codexDir } from "./codex/settings.ts";
import { localDir, roamingDir } from "./places.ts";

test("the agents' files are found at home, and where the user moved them", () => {
  const home = (...path: string[]) => join(homedir(), ...path);
  const places: [() => string, atHome: string, moved: string][] = [
    [claudeDir, home(".claude"), "/CLAUDE_CONFIG_DIR"],
    [claudeConfigFile, home(".claude.json"), "/CLAUDE_CONFIG_DIR/.claude.json"],
    [transcripts, home(".claude", "projects"), "/CLAUDE_CONFIG_DIR/projects"],
    [codexDir, home(".codex"), "/CODEX_HOME"],
    [codexConfigFile, home(".codex", "config.toml"), "/CODEX_HOME/config.toml"],
    [roamingDir, home("AppData", "Roaming"), "/APPDATA"],
    [
      appSessions,
      home("AppData", "Roaming", "Claude", "claude-code-sessions"),
      "/APPDATA/Claude/claude-code-sessions",
    ],
    [localDir, home("AppData", "Local"), "/LOCALAPPDATA"],
  ];
  const variables = ["CLAUDE_CONFIG_DIR", "CODEX_HOME", "APPDATA", "LOCALAPPDATA"];
  for (const name of variables) vi.stubEnv(name, "");
  expect(places.map(([place]) => place())).toEqual(places.map(([, atHome]) => atHome));
  for (const name of variables) vi.stubEnv(name, normalize(`/${name}`));
  expect(places.map(([place]) => place())).toEqual(places.map(([, , moved]) => normalize(moved)));
  vi.unstubAllEnvs();
});
