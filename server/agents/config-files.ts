import { chmodSync, readFileSync, realpathSync, rmSync, statSync, writeFileSync } from "node:fs";
import { replaceFile } from "../device/protected-files.ts";
import { recordOf } from "../domain/json.ts";
import { processWide } from "../process/process-wide.ts";
import { claudeConfigFile, textIn } from "./places.ts";

// The agents' own configuration files, which they write at any time.

export type Config = Record<string, unknown>;

const held = processWide("claude-config", () => ({ stamp: "", config: null as Config | null }));

/** Claude Code's configuration, read again once it changes. Null when it can't be read. */
export function claudeConfig(): Config | null {
  const file = claudeConfigFile();
  try {
    const { mtimeMs, size } = statSync(file);
    const stamp = `${file}:${mtimeMs}:${size}`;
    if (stamp !== held.stamp) {
      held.config = recordOf(JSON.parse(readFileSync(file, "utf8")));
      held.stamp = stamp;
    }
    return held.config;
  } catch {
    return null;
  }
}

export function realPath(path: string): string | null {
  try {
    return realpathSync(path);
  } catch {
    return null;
  }
}

/**
 * Changes a file that belongs to an agent, which may write it at any time: then its version stays and the change
 * is made to that. False when the file can't be read, when `change` answers null or the agent was always faster.
 */
export function editConfig(file: string, change: (text: string) => string | null): boolean {
  // The user may keep it elsewhere, with a link in its place.
  const path = realPath(file);
  if (!path) return false;
  for (let attempt = 1; attempt <= 3; attempt++) {
    const text = textIn(path);
    const changed = text === null ? null : change(text);
    if (changed === null) return false;
    const unfinished = `${path}.tavrenly-${process.pid}-${Date.now()}`;
    try {
      writeFileSync(unfinished, changed, { mode: 0o600, flush: true });
      chmodSync(unfinished, statSync(path).mode);
      // The file's time wouldn't tell: two writes can fall into one tick of the system's clock.
      if (textIn(path) === text) {
        replaceFile(unfinished, path);
        return true;
      }
    } finally {
      rmSync(unfinished, { force: true });
    }
  }
  return false;
}
