import { closeSync, existsSync, openSync, readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { isUuid } from "../device/random-id.ts";
import { readJson, recordsOf } from "../domain/json.ts";
import { conversationFolder } from "./conversations.ts";
import { codexLocks } from "./places.ts";
import { runCommand } from "./process.ts";
import { cliCommand } from "./tools.ts";

// Which conversations an agent has open on this computer at the moment, as the agents themselves tell.

export type OpenConversation = {
  /** The program that has it open, and may go on with another one. */
  program: string;
  conversation: string;
  name: string;
  /** "busy", "waiting", "idle" or "shell". */
  status: string;
};

/** Those of Claude Code; null when it can't tell, as before 2.1.145. */
export async function openInClaude(): Promise<OpenConversation[] | null> {
  const list = readJson(await runCommand(`${cliCommand("claude")} agents --json`));
  if (!Array.isArray(list)) return null;
  const open = recordsOf(list).flatMap(({ pid, startedAt, sessionId, name, status }) =>
    isUuid(sessionId)
      ? [
          {
            // The system gives the number of a program that has ended to another one.
            program: `${pid} ${startedAt}`,
            conversation: sessionId,
            name: String(name),
            status: String(status),
          },
        ]
      : [],
  );
  // One that is told in a way unknown here might be any.
  return open.length === list.length ? open : null;
}

/** Whether Codex has the conversation open; null when that can't be told. */
export async function isOpenInCodex(conversation: string): Promise<boolean | null> {
  const locks = codexLocks();
  if (!existsSync(locks)) return null;
  const own = `${conversation}.lock`;
  const names = readdirSync(locks);
  if (names.includes(own)) return isLocked(join(locks, own));
  // Nobody knows who began another conversation before its first message.
  for (const name of names.filter((name) => /^[\da-f-]{36}\.lock$/.test(name))) {
    if (!isLocked(join(locks, name))) continue;
    if (!(await conversationFolder("codex", name.slice(0, 36)))) return null;
  }
  return false;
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
