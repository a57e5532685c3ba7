import { chmodSync, existsSync, readFileSync, realpathSync, rmSync, statSync, writeFileSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { repoRoot } from "../device/folders.ts";
import { processWide } from "../device/process-wide.ts";
import { replaceFile } from "../device/protected-files.ts";
import { mainCheckout } from "../device/repository.ts";
import { recordOf } from "../domain/json.ts";
import { claudeConfigFile, codexConfigFile, textIn } from "./places.ts";

type Config = Record<string, unknown>;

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

const sameCase = (path: string) => path.toLowerCase().normalize("NFC");
const withSlashes = (path: string) => path.replaceAll("\\", "/");

/** What Claude Code keeps about one folder. */
export function claudeFolderEntry(config: Config | null, folder: string): Config | null {
  const wanted = sameCase(withSlashes(resolve(folder)));
  const entries = Object.entries(recordOf(config?.projects) ?? {});
  return entries.filter(([key]) => sameCase(key) === wanted).map(([, entry]) => recordOf(entry))[0] ?? null;
}

/**
 * Tells of a folder whether Claude Code will ask if the user trusts it. It remembers what it found out, so take
 * one for a whole page. Null when Claude Code's configuration can't be read.
 */
export function trustCheck(): ((folder: string) => boolean) | null {
  const config = claudeConfig();
  if (!config) return null;
  const trusted = new Set(
    Object.entries(recordOf(config.projects) ?? {})
      .filter(([, entry]) => recordOf(entry)?.hasTrustDialogAccepted === true)
      .map(([key]) => sameCase(key)),
  );
  const isRepository = remembered((folder) => existsSync(join(folder, ".git")));
  return remembered((folder) => {
    const top = repoRoot(folder, isRepository);
    for (let place = resolve(folder); ; place = dirname(place)) {
      if (trusted.has(sameCase(withSlashes(place)))) return false;
      if (place === top || place === dirname(place)) return true;
    }
  });
}

function remembered(answer: (folder: string) => boolean): (folder: string) => boolean {
  const answers = new Map<string, boolean>();
  return (folder) => {
    const known = answers.get(folder) ?? answer(folder);
    answers.set(folder, known);
    return known;
  };
}

/** Answers Claude Code's question about the folder ahead. False when there was nothing to write, or no way to. */
export function trustForClaude(folder: string): boolean {
  if (!trustCheck()?.(folder)) return false;
  return edit(claudeConfigFile(), (text) => {
    const config = configIn(text);
    if (!config) return null;
    const projects = { ...recordOf(config.projects) };
    for (const path of [resolve(folder), realPath(folder) ?? folder].map(withSlashes)) {
      projects[path] = { ...recordOf(projects[path]), hasTrustDialogAccepted: true };
    }
    const indent = /^\{\r?\n([ \t]+)/.exec(text)?.[1] ?? 2;
    return JSON.stringify({ ...config, projects }, null, indent) + (text.endsWith("\n") ? "\n" : "");
  });
}

/** The configuration with its numbers to the letter: the agent may write some that JavaScript would round. */
function configIn(text: string): Config | null {
  try {
    return recordOf(
      JSON.parse(text, (_, value, { source }) => (typeof value === "number" ? JSON.rawJSON(source!) : value)),
    );
  } catch {
    return null;
  }
}

/** A quoted key that stands where the configuration says something about a folder. */
const FOLDER_KEY = /^[ \t]*(?:\[?[ \t]*projects[ \t]*\.[ \t]*)?('[^'\n]*'|"(?:[^"\\\n]|\\.)*")[ \t]*[\].=]/gm;

/** Answers Codex's question about the folder's repository ahead, as `trustForClaude` does. */
export function trustForCodex(folder: string): boolean {
  const root = repoRoot(folder);
  const place = root ? mainCheckout(root) : resolve(folder);
  const path = realPath(place) ?? place;
  return edit(codexConfigFile(), (text) => {
    const known = [...text.matchAll(FOLDER_KEY)].map(([, key]) => keyText(key!));
    const isKnown = known.some((key) => key !== null && resolve(key).toLowerCase() === path.toLowerCase());
    // One table may not be written in both of TOML's ways.
    if (isKnown || /^[ \t]*projects[ \t]*=/m.test(text)) return null;
    const table = `[projects."${path.replace(/["\\]/g, "\\$&")}"]\ntrust_level = "trusted"\n`;
    return (text && `${text}${text.endsWith("\n") ? "" : "\n"}\n${table}`) || table;
  });
}

/** A quoted key of TOML, whose escapes are those of JSON but for a few that no path needs. */
function keyText(key: string): string | null {
  if (key.startsWith("'")) return key.slice(1, -1);
  try {
    return JSON.parse(key);
  } catch {
    return null;
  }
}

function realPath(path: string): string | null {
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
function edit(file: string, change: (text: string) => string | null): boolean {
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
