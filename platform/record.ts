import { appendFileSync, readFileSync } from "node:fs";
import { join } from "node:path";

/** A test names a folder here: stand-ins then write down how they were started, and look there for their answers. */
export const testFolder = process.env.TAVRENLY_STAND_INS;

export type Start = { program: string; args: string[]; folder: string; env: NodeJS.ProcessEnv };

/** One line of `started.jsonl` for each start. */
export function record(program: string, args: string[] = process.argv.slice(2)): void {
  if (!testFolder) return;
  const start: Start = { program, args, folder: process.cwd(), env: process.env };
  appendFileSync(join(testFolder, "started.jsonl"), `${JSON.stringify(start)}\n`);
}

/** What the test has put into the file, or null. */
export function prepared(file: string): string | null {
  try {
    return testFolder ? readFileSync(join(testFolder, file), "utf8") : null;
  } catch {
    return null;
  }
}
