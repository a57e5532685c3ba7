import { closeSync, existsSync, openSync, readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { safeStat } from "../device/folders.ts";
import { isUuid } from "../device/random-id.ts";
import { readJson, recordsOf } from "../domain/json.ts";
import { codexLocksDir } from "./places.ts";
import { runCommand } from "./process.ts";
import { cliCommand } from "./tools.ts";

// Which conversations an agent has open on this computer at the moment, as the agents themselves tell.

export type OpenConversation = {
  /** The program that has it open, and may go on with another one. */
  program: string;
  startedAt: number;
  conversation: string;
  name: string;
  /** "busy", "waiting", "idle" or "shell". */
  status: string;
  /** Its terminal is gone, or shows others. */
  isInBackground: boolean;
};

/**
 * Those of Claude Code, the newest program first: a conversation that is resumed may still be open in an earlier
 * terminal, too. Null when it can't tell, as before 2.1.145.
 */
export async function openInClaude(): Promise<OpenConversation[] | null> {
  const list = readJson(await runCommand(`${cliCommand("claude")} agents --json`));
  if (!Array.isArray(list)) return null;
  const open = recordsOf(list).flatMap(({ pid, startedAt, sessionId, name, status, kind }) =>
    isUuid(sessionId)
      ? [
          {
            // The system gives the number of a program that has ended to another one.
            program: `${pid} ${startedAt}`,
            startedAt: Number(startedAt),
            conversation: sessionId,
            name: String(name),
            status: String(status),
            isInBackground: kind === "background",
          },
        ]
      : [],
  );
  // One that is told in a way unknown here might be any.
  if (open.length < list.length) return null;
  return open.sort((one, other) => other.startedAt - one.startedAt);
}

/**
 * The conversations for which Codex has a lock: since when it has had it, or null where its program was killed. Earlier
 * versions have no locks, and so no list.
 */
export function codexLocks(): Map<string, number | null> | null {
  const folder = codexLocksDir();
  if (!existsSync(folder)) return null;
  const locks = readdirSync(folder).flatMap((name) => {
    const [, conversation] = /^([\da-f-]{36})\.lock$/.exec(name) ?? [];
    if (!conversation) return [];
    const isOpen = isLocked(join(folder, name));
    // It may have been given back just now.
    const file = safeStat(join(folder, name));
    return file ? [[conversation, isOpen ? file.mtimeMs : null] as const] : [];
  });
  return new Map(locks);
}

/** What makes the system refuse a file at once that another program has locked. Linux has no such thing. */
const UNLESS_LOCKED = { win32: 0x1000_0000, darwin: 0x24 }[process.platform as string];

function isLocked(file: string): boolean {
  try {
    if (UNLESS_LOCKED === undefined) {
      return readFileSync("/proc/locks", "utf8").includes(`:${statSync(file).ino} `);
    }
    closeSync(openSync(file, UNLESS_LOCKED));
    return false;
  } catch (failure) {
    return (failure as NodeJS.ErrnoException).code !== "ENOENT";
  }
}
