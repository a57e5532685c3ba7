import { homedir } from "node:os";
import { join } from "node:path";

/** Where the agents and their apps keep what they know, unless the user moved it. */

export const roamingDir = () => process.env.APPDATA || join(homedir(), "AppData", "Roaming");
export const localDir = () => process.env.LOCALAPPDATA || join(homedir(), "AppData", "Local");

export const claudeDir = () => process.env.CLAUDE_CONFIG_DIR || join(homedir(), ".claude");
/** It lies beside Claude Code's folder, and in it when that was moved. */
export const claudeConfigFile = () => join(process.env.CLAUDE_CONFIG_DIR || homedir(), ".claude.json");
/** One folder for each folder worked in, with one file for each conversation. */
export const claudeTranscripts = () => join(claudeDir(), "projects");
export const claudeAppDir = () => join(roamingDir(), "Claude");

export const codexDir = () => process.env.CODEX_HOME || join(homedir(), ".codex");
export const codexConfigFile = () => join(codexDir(), "config.toml");
