import { chmodSync, existsSync, readdirSync, realpathSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { replaceFile } from "../device/protected-files.ts";
import { MCP_NAME, OLD_MCP_NAME, SERVER_NAME } from "../domain/agents.ts";
import { recordOf } from "../domain/json.ts";
import { textIn } from "./places.ts";

// The agents' own configuration files, which they write at any time.

export type Config = Record<string, unknown>;

/** What a folder adds for an agent that works in it. */
export type InFolder = {
  /** With the words that list them. Some start only once the user has approved them: null while undecided. */
  servers: { text: string; listed: { name: string; approved?: boolean | null }[] }[];
  /** In `.claude/skills`, as the page says. */
  skills: number;
  hooks: string[];
  plugins: string[];
  instructions: string[];
};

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

/** Names that can be shown and passed on, without the planner's own, which every session has. */
export function listed(names: Iterable<string>, most = 12, form = SERVER_NAME): string[] {
  const kept = [...new Set(names)].filter(
    (name) => form.test(name) && name !== MCP_NAME && name !== OLD_MCP_NAME,
  );
  return kept.sort().slice(0, most);
}

export const keysOf = (value: unknown) => Object.keys(recordOf(value) ?? {});

/** How many an agent's folder holds. */
export function skillsIn(dir: string): number {
  const folder = join(dir, "skills");
  if (!existsSync(folder)) return 0;
  try {
    return readdirSync(folder).filter((name) => existsSync(join(folder, name, "SKILL.md"))).length;
  } catch {
    return 0;
  }
}
