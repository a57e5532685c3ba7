import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { readJson, recordOf } from "../domain/json.ts";
import { endTree, shellFor, start } from "./process.ts";
import type { Entry } from "./transcripts.ts";

const TIMEOUT = 20_000;
const MOST_OUTPUT = 2_000_000;

/** Says something to a tool and gets each line that comes back, until it finishes with the answer, or with null. */
type Talk<Answer> = (
  say: (message: Entry) => void,
  finish: (answer: Answer | null) => void,
) => (heard: Entry) => void;

/**
 * Talks in lines of JSON with a tool that a command line starts, in a folder for the files that it needs. Null when it
 * ends, fails or says too much or for too long before it is done.
 */
export async function converse<Answer>(
  lineFor: (folder: string) => Promise<string | null>,
  talk: Talk<Answer>,
): Promise<Answer | null> {
  const folder = await mkdtemp(join(tmpdir(), "tavrenly-models-"));
  try {
    const line = await lineFor(folder);
    return line ? await converseIn(folder, line, talk) : null;
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
  }
}

async function converseIn<Answer>(folder: string, line: string, talk: Talk<Answer>): Promise<Answer | null> {
  const child = await start(shellFor(line), { cwd: folder });
  const { promise, resolve } = Promise.withResolvers<Answer | null>();
  let done = false;
  const finish = (answer: Answer | null) => {
    done = true;
    resolve(answer);
  };
  const fail = () => finish(null);
  const timer = setTimeout(fail, TIMEOUT);
  child.on("error", fail).on("close", fail);
  const closed = new Promise((resolve) => child.once("close", () => resolve(true)));
  child.stdin.on("error", fail);
  child.stderr.resume();

  const listen = talk((message) => child.stdin.write(`${JSON.stringify(message)}\n`), finish);
  let bytes = 0;
  let unfinished = "";
  child.stdout.on("data", (text: string) => {
    bytes += Buffer.byteLength(text);
    if (bytes > MOST_OUTPUT) fail();
    const lines = (unfinished + text).split("\n");
    unfinished = lines.pop()!;
    for (const heard of lines.map((line) => recordOf(readJson(line)))) {
      if (heard && !done) listen(heard);
    }
  });
  try {
    return await promise;
  } finally {
    clearTimeout(timer);
    child.stdin.end();
    // Claude Code deletes what it keeps of a running program only when it ends by itself.
    if (!(await Promise.race([closed, pause(1000, false)]))) endTree(child);
  }
}
