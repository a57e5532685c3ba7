import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { deviceConfig, updateDevice } from "../../device/config.ts";
import { dataDir } from "../../device/data-dir.ts";
import { holdsAny } from "../../device/folders.ts";
import { type Heard, type HookKind, toolOf } from "../heard.ts";
import { textIn } from "../places.ts";
import type { Entry } from "../transcripts.ts";

export const inOrder = false;

export const metrics = {
  "codex.turn.token_usage token_type=input": "inputWithCache",
  "codex.turn.token_usage token_type=cached_input": "cacheRead",
  "codex.turn.token_usage token_type=cache_write_input": "cacheWrite",
  "codex.turn.token_usage token_type=output": "output",
  "codex.turn.e2e_duration_ms": "activeMs",
} as const;

export const REVIEW_HOOKS =
  "The first time, Codex asks you to review Tavrenly's hooks: choose “Trust all and continue” in its terminal, so Tavrenly hears when it waits for you and when it ends.";

/** Codex goes on meanwhile. */
const ASIDE = ",async=true";
/** Until it has the answer, Codex shows this in the place of its own question. */
const ASKS = /* not translated */ ",statusMessage='Waiting for your answer in Tavrenly'";

/**
 * What Codex tells of, the word the script gets for it, and how many seconds it may take. Its SessionEnd isn't one of
 * them: that also comes a minute after its user began another conversation in the same terminal.
 */
const HOOKS = [
  ["SessionStart", "start", 10, ASIDE],
  ["UserPromptSubmit", "prompt", 10, ASIDE],
  ["PermissionRequest", "permission", 660, ASKS],
  ["PostToolUse", "tool", 10, ASIDE],
  ["Stop", "stop", 10, ASIDE],
] as const;

/** Settings that make Codex run the script. In TOML, single quotes keep a path's backslashes. */
export const hookSettings = (script: string): string[] =>
  HOOKS.map(([event, kind, timeout, how]) => {
    const command = `'cmd /d /c "${script}" ${kind}'`;
    const entry = `type='command',command=${command},commandWindows=${command},timeout=${timeout}`;
    return `hooks.${event}=[{hooks=[{${entry}${how}}]}]`;
  });

const POST = 'curl.exe -s -H "@%TAVRENLY_HOOK_AUTH%"';
const POST_BODY = `${POST} -H "Content-Type: application/json" --data-binary @-`;

/** It always ends well, so that Codex never waits for a planner that has gone. */
const SCRIPT = [
  "@echo off",
  "setlocal",
  // Otherwise the folder that Codex works in could bring a curl of its own.
  "set NoDefaultCurrentDirectoryInExePath=1",
  "rem The hook of the Codex sessions that Tavrenly starts. It does nothing in others.",
  "if not defined TAVRENLY_HOOK_URL exit /b 0",
  "if not defined TAVRENLY_HOOK_AUTH exit /b 0",
  `if "%~1"=="permission" (${POST_BODY} -m 650 "%TAVRENLY_HOOK_URL%/permission" & exit /b 0)`,
  `if "%~1"=="ended" (${POST} -m 3 -o NUL -X POST "%TAVRENLY_HOOK_URL%/ended" & exit /b 0)`,
  `${POST_BODY} -m 5 -o NUL "%TAVRENLY_HOOK_URL%/signal?kind=%~1"`,
  "exit /b 0",
]
  .map((line) => `${line}\r\n`)
  .join("");

const UNSAFE_IN_HOOK = ['"', "'", "`", "$", "%", "!", "^", "&", "|", "<", ">", ";"];

/** The script that all Codex sessions share, written anew when it isn't as it should be. Null when it can't be used. */
export function writeCodexHook(): string | null {
  const script = join(dataDir(), "codex-hook.cmd");
  if (holdsAny(script, UNSAFE_IN_HOOK)) return null;
  if (textIn(script) === SCRIPT) return script;
  try {
    writeFileSync(script, SCRIPT, { mode: 0o700 });
    return script;
  } catch {
    return null;
  }
}

export function hear(kind: HookKind, payload: Entry, conversation: string | null): Heard | null {
  // It has each conversation named in another one, which tells of its turn too.
  if (kind === "turn") return payload["thread-id"] === conversation ? {} : null;
  if (!HOOKS.some(([, name]) => name === kind)) return {};
  // It asks its user once whether these may run: from the first call on, nobody needs to be told.
  if (!deviceConfig().codexHooksSeen) updateDevice({ codexHooksSeen: true });
  return {
    tool: toolOf(payload.tool_name, payload.tool_input),
    // The others don't name the one that the session goes on with.
    ...(kind === "start" && { conversation: payload.session_id }),
    ...(kind === "permission" && { need: kind }),
  };
}
