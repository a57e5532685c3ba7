import { closeSync, openSync, readdirSync, readSync } from "node:fs";
import { join } from "node:path";
import { safeStat } from "../device/folders.ts";
import { readJson, recordsOf } from "../domain/json.ts";
import type { Harness } from "../domain/types.ts";
import { breathe } from "./pace.ts";

// What the agents keep of their conversations: thousands of files, some of them huge.

/** One line of a transcript. */
export type Entry = Record<string, unknown>;

export type Conversation = {
  harness: Harness;
  ref: string;
  /** The conversation of the tool behind one of the app. */
  cli?: string;
  folder: string;
  /** Whether the agent has finished its last turn. */
  ended: boolean;
  title: string;
  startedAt: number;
  activeAt: number;
};

/** A sign that an agent worked in a folder: when (0 if unknown), and what its app calls that in its list of projects. */
export type WorkTrace<Folder = unknown> = { folder: Folder; source: Harness; at: number; name?: string };

/**
 * Whatever its size, a transcript is known by this much of its start and of its end. Codex writes some 80 kB of its own
 * before the user's first message.
 */
const WINDOW = 262_144;

/** The entries at the start of a transcript. One that is cut off, or still being written, is none. */
export const firstEntries = (file: string, bytes = WINDOW): Entry[] => entriesIn(startOf(file, bytes));

export const lastEntries = (file: string, bytes = WINDOW): Entry[] =>
  entriesIn(partOf(file, Math.max(0, sizeOf(file) - bytes), bytes));

/** The entries at both ends. A small transcript has the same at both. */
export function endsOf(file: string): { head: Entry[]; tail: Entry[] } {
  const head = firstEntries(file);
  return { head, tail: sizeOf(file) > WINDOW ? lastEntries(file) : head };
}

const sizeOf = (file: string) => safeStat(file)?.size ?? 0;

const entriesIn = (text: string) => recordsOf(text.split("\n").map(readJson));

export const startOf = (file: string, bytes: number): string => partOf(file, 0, bytes);

function partOf(file: string, from: number, bytes: number): string {
  const part = Buffer.alloc(bytes);
  try {
    const opened = openSync(file, "r");
    try {
      return part.toString("utf8", 0, readSync(opened, part, 0, part.length, from));
    } finally {
      closeSync(opened);
    }
  } catch {
    return "";
  }
}

/** `level` is how many folders deep it lies. */
type Found = { path: string; name: string; level: number };

/**
 * The files in a folder and up to so many levels below it, with the last names first: agents name files by their
 * date, so who looks at no more than `most` files and folders has seen the newest.
 */
export async function* filesBelow(
  folder: string,
  levels: number,
  most = Number.POSITIVE_INFINITY,
): AsyncGenerator<Found> {
  const ahead = entriesOf(folder, 0);
  for (let left = most; left > 0 && ahead.length > 0; left--) {
    await breathe();
    const { isFolder, ...found } = ahead.pop()!;
    if (!isFolder) yield found;
    else if (found.level < levels) {
      for (const entry of entriesOf(found.path, found.level + 1)) ahead.push(entry);
    }
  }
}

function entriesOf(folder: string, level: number): (Found & { isFolder: boolean })[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
      .filter((entry) => entry.isDirectory() || entry.isFile())
      .sort((one, other) => (one.name < other.name ? -1 : 1))
      .map((entry) => ({
        path: join(folder, entry.name),
        name: entry.name,
        level,
        isFolder: entry.isDirectory(),
      }));
  } catch {
    return [];
  }
}

export type File = { path: string; changedAt: number };

/** The files of that name, in the folder and up to so many levels below it, that changed since. */
export async function* filesSince(since: number, folder: string, levels: number, form: RegExp) {
  for await (const { path, name, level } of filesBelow(folder, levels)) {
    const changedAt = form.test(name) ? (safeStat(path)?.mtime.getTime() ?? 0) : -1;
    if (changedAt >= since) yield { path, level, changedAt };
  }
}

/** What the planner's own sessions begin with. */
export const LAUNCHED =
  /^(Task title: .{1,200}\. Use the task title as the session name\. )?Tavrenly task [A-Z][A-Z0-9]{1,7}-\d+, session [0-9a-f]{16}/;

/** What the user wrote in a message, without what the agents wrap around it or put before it. */
export function promptText(content: unknown): string | null {
  const texts = Array.isArray(content) ? recordsOf(content).map(({ text }) => text) : [content];
  const prompts = texts.map((text) => (typeof text === "string" ? text.trim() : ""));
  return prompts.find((prompt) => !/^(<|Caveat:|# AGENTS\.md|$)/.test(prompt)) ?? null;
}

/** The rest of the line on which this place of a transcript lies. */
export function lineAt(transcript: Buffer, at: number): Buffer {
  const line = transcript.subarray(at);
  return line.subarray(0, line.indexOf("\n"));
}
