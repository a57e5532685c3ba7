import { closeSync, constants, fstatSync, openSync, readFileSync } from "node:fs";

/** Windows has no such flag, and no pipes among its files. */
const WITHOUT_WAITING = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

/**
 * The content of a file that agents and other programs can put there, or null when there is none of at most `most`
 * bytes. What isn't a file, such as a pipe or an endless device, would keep the whole server waiting.
 */
export function readForeign(path: string, most = 1_048_576): Buffer | null {
  try {
    const opened = openSync(path, WITHOUT_WAITING);
    try {
      const file = fstatSync(opened);
      return file.isFile() && file.size <= most ? readFileSync(opened) : null;
    } finally {
      closeSync(opened);
    }
  } catch {
    return null;
  }
}
