import { existsSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { repoRoot } from "../device/folders.ts";
import { mainCheckout } from "../device/repository.ts";
import { recordOf } from "../domain/json.ts";
import { type Config, claudeConfig, editConfig, realPath } from "./config-files.ts";
import { claudeConfigFile, codexConfigFile } from "./places.ts";

const sameCase = (path: string) => path.toLowerCase().normalize("NFC");
const withSlashes = (path: string) => path.replaceAll("\\", "/");

/** What a configuration keeps about folders. A page may ask for hundreds of them. */
const entriesOf = new WeakMap<Config, Map<string, Config | null>>();

/** What Claude Code keeps about one folder. */
export function claudeFolderEntry(config: Config | null, folder: string): Config | null {
  if (!config) return null;
  let entries = entriesOf.get(config);
  if (!entries) {
    const all = Object.entries(recordOf(config.projects) ?? {}).toReversed();
    entries = new Map(all.map(([key, entry]) => [sameCase(key), recordOf(entry)]));
    entriesOf.set(config, entries);
  }
  return entries.get(sameCase(withSlashes(resolve(folder)))) ?? null;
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
  return editConfig(claudeConfigFile(), (text) => {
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
const FOLDER_KEY =
  /^[ \t]*(?:(?:\[[ \t]*)?projects[ \t]*\.[ \t]*)?('[^'\n]*'|"(?:[^"\\\n]|\\.)*")[ \t]*[\].=]/gm;

/** Answers Codex's question about the folder's repository ahead, as `trustForClaude` does. */
export function trustForCodex(folder: string): boolean {
  const root = repoRoot(folder);
  const place = root ? mainCheckout(root) : resolve(folder);
  const path = realPath(place) ?? place;
  return editConfig(codexConfigFile(), (text) => {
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
