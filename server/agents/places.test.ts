import { homedir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import * as places from "./places.ts";

const all = () => Object.fromEntries(Object.entries(places).map(([name, place]) => [name, place()]));

test("the agents' files are found at home, and where the user moved them", () => {
  for (const name of ["CLAUDE_CONFIG_DIR", "CODEX_HOME", "APPDATA", "LOCALAPPDATA"]) vi.stubEnv(name, "");
  const home = (...path: string[]) => join(homedir(), ...path);
  expect(all()).toEqual({
    claudeDir: home(".claude"),
    claudeConfigFile: home(".claude.json"),
    claudeTranscripts: home(".claude", "projects"),
    claudeAppDir: home("AppData", "Roaming", "Claude"),
    codexDir: home(".codex"),
    codexConfigFile: home(".codex", "config.toml"),
    roamingDir: home("AppData", "Roaming"),
    localDir: home("AppData", "Local"),
  });
  for (const name of ["CLAUDE_CONFIG_DIR", "CODEX_HOME", "APPDATA", "LOCALAPPDATA"])
    vi.stubEnv(name, `/${name}`);
  expect(all()).toEqual({
    claudeDir: "/CLAUDE_CONFIG_DIR",
    claudeConfigFile: "/CLAUDE_CONFIG_DIR/.claude.json",
    claudeTranscripts: "/CLAUDE_CONFIG_DIR/projects",
    claudeAppDir: "/APPDATA/Claude",
    codexDir: "/CODEX_HOME",
    codexConfigFile: "/CODEX_HOME/config.toml",
    roamingDir: "/APPDATA",
    localDir: "/LOCALAPPDATA",
  });
  vi.unstubAllEnvs();
});
