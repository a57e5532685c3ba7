import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { setTimeout as pause } from "node:timers/promises";
import { readJson, recordOf } from "../domain/json.ts";
import { endTree, shellFor, start } from "./process.ts";
import type { Entry } from "./transcripts.ts";

const TIMEOUT = 20_000;
const MOST_OUTPUT = 2_000_000;

/**
 * Talks in lines of JSON with a tool that a command line starts, in a folder for the files that it needs. What is `heard`
 * of it ends when the tool does, or has said too much or for too long.
 */
export async function converse<Answer>(
  lineFor: (folder: string) => Promise<string | null>,
  talk: (say: (message: Entry) => void, heard: AsyncIterable<Entry>) => Promise<Answer | null>,
): Promise<Answer | null> {
  const folder = await mkdtemp(join(tmpdir(), "tavrenly-models-"));
  try {
    const line = await lineFor(folder);
    const child = line && (await start(shellFor(line), { cwd: folder }));
    if (!child) return null;
    const closed = new Promise((resolve) => child.once("close", () => resolve(true)));
    const timer = setTimeout(endTree, TIMEOUT, child);
    child.stderr.resume();
    try {
      return await talk(
        (message) => child.stdin.write(`${JSON.stringify(message)}\n`),
        messagesIn(child.stdout),
      );
    } finally {
      clearTimeout(timer);
      child.stdin.end();
      child.stdout.resume();
      // Claude Code deletes what it keeps of a running program only when it ends by itself.
      if (!(await Promise.race([closed, pause(1000, false)]))) endTree(child);
    }
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
  }
}

async function* messagesIn(output: Readable): AsyncGenerator<Entry> {
  let bytes = 0;
  let unfinished = "";
  for await (const text of output.iterator({ destroyOnReturn: false })) {
    bytes += Buffer.byteLength(text);
    if (bytes > MOST_OUTPUT) return;
    const lines = (unfinished + text).split("\n");
    unfinished = lines.pop()!;
    yield* lines.map((line) => recordOf(readJson(line))).filter((message) => message !== null);
  }
}
