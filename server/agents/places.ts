import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { readForeign } from "../device/foreign-files.ts";
import { readJson, recordOf } from "../domain/json.ts";

// Where the agents and their apps keep what they know, unless the user moved it.

export const roamingDir = () => process.env.APPDATA || join(homedir(), "AppData", "Roaming");
export const localDir = () => process.env.LOCALAPPDATA || join(homedir(), "AppData", "Local");

export const claudeDir = () => process.env.CLAUDE_CONFIG_DIR || join(homedir(), ".claude");
/** It lies beside Claude Code's folder, and in it when that was moved. */
export const claudeConfigFile = () => join(process.env.CLAUDE_CONFIG_DIR || homedir(), ".claude.json");
/** One folder for each folder worked in, with one file for each conversation. */
export const claudeTranscripts = () => join(claudeDir(), "projects");
/** What whoever manages the computer sets for everybody on it. */
export const claudeManagedSettings = () =>
  join(process.env.ProgramFiles || "C:\\Program Files", "ClaudeCode", "managed-settings.json");
/** The Claude app has one file for each conversation, two folders deep. */
export const claudeAppSessions = () => join(roamingDir(), "Claude", "claude-code-sessions");

export const codexDir = () => process.env.CODEX_HOME || join(homedir(), ".codex");
export const codexConfigFile = () => join(codexDir(), "config.toml");
/** One file for each conversation, in folders of years, months and days. */
export const codexTranscripts = () => join(codexDir(), "sessions");
/** One file for each conversation that is open, and for some that were. */
export const codexLocksDir = () => join(codexDir(), "thread-writer-locks");

const MOST_BYTES = 2 ** 26;

/** What one of these files holds. One that can't be read is as good as none. */
export function textIn(file: string): string | null {
  // Most folders have none of them, and an error costs ten times as much as the question.
  if (!existsSync(file)) return null;
  return readForeign(file, MOST_BYTES)?.toString("utf8") ?? null;
}

export const recordIn = (file: string) => recordOf(readJson(textIn(file)));
