import { closeSync, existsSync, openSync, readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { deviceConfig, updateDevice } from "../../device/config.ts";
import { safeStat } from "../../device/folders.ts";
import type { Sessions } from "../driver.ts";
import { findTurns } from "./conversations.ts";
import { launch } from "./launch.ts";
import { codexDir } from "./settings.ts";

export const sessions: Sessions = {
  launch,
  takesId: false,
  keepsFor: Infinity,
  appLink: {
    start: (path, prompt) => `codex://new?${new URLSearchParams({ path, prompt })}`,
    resume: () => "codex://launch",
  },
  namesServers: false,
  hooks: {
    nameConversation: false,
    runAside: true,
    tellOfPermissions: false,
    // It asks its user once whether these may run: from the first call on, nobody needs to be told.
    noteRun() {
      if (!deviceConfig().codexHooksSeen) updateDevice({ codexHooksSeen: true });
    },
    readNotice: () => null,
  },
  ownQuestion: () => null,
  turns: findTurns,
  unheard: (conversation, turn) =>
    turn?.kind === "waiting" ? { at: turn.at, kind: "turn", payload: { "thread-id": conversation } } : null,
  // It goes on with a conversation in one place only: a second terminal would cut the first one off.
  async isOpen(conversation) {
    const held = locks();
    if (!held?.get(conversation)) return held && false;
    return "Codex still has this conversation open. Go on in its terminal, or close that first.";
  },
  programs: null,
  locks,
  metrics: {
    "codex.turn.token_usage": [
      "token_type",
      {
        input: "inputWithCache",
        cached_input: "cacheRead",
        cache_write_input: "cacheWrite",
        output: "output",
      },
    ],
    "codex.turn.e2e_duration_ms": "activeMs",
  },
};

/** One file for each conversation that is open, and for some that were. */
const codexLocksDir = () => join(codexDir(), "thread-writer-locks");

/**
 * The conversations for which Codex has a lock: since when it has had it, or null where its program was killed. Earlier
 * versions have no locks, and so no list.
 */
function locks(): Map<string, number | null> | null {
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
