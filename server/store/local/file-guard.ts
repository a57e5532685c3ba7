import { randomInt } from "node:crypto";
import { type BigIntStats, closeSync, openSync, readSync, statSync } from "node:fs";

/** Where the file itself has the `application_id`, which SQLite reads from the log as long as that has a newer one. */
const MARK_AT = 68;

type Look = Pick<BigIntStats, "ino" | "size" | "mtimeNs"> & { mark: number; version: unknown };

const lookAt = (path: string) => statSync(path, { bigint: true, throwIfNoEntry: false });

/**
 * Tells whether the path of an open database still has its file. A person, or a program that syncs the folder, may put
 * another one there or write over it: SQLite would go on with the one that is gone, or mix both.
 *
 * A file that is written over looks like one into which the log was emptied. So each emptied log brings a new mark, by
 * which the planner knows its own file again.
 */
export class FileGuard {
  readonly #path: string;
  readonly #pragma: (source: string) => unknown;
  /** The file as it was when last known to be this one. Null as long as nobody has checked it. */
  #known: Look | null = null;
  /** The file itself, past its log. */
  #file: number | null = null;

  constructor(path: string, pragma: (source: string) => unknown) {
    this.#path = path;
    this.#pragma = pragma;
  }

  check(): "same" | "gone" | "replaced" {
    const now = lookAt(this.#path);
    if (!now) return "gone";
    this.#known ??= this.#look(now);
    return now.ino === this.#known.ino && !this.isOverwritten(now) ? "same" : "replaced";
  }

  isOverwritten(now = lookAt(this.#path)): boolean {
    const known = this.#known;
    if (!known || !now || now.ino !== known.ino) return false;
    if (now.size === known.size && now.mtimeNs === known.mtimeNs) return false;
    const found = this.#look(now);
    const marks = [known.mark, this.#pragma("application_id")];
    // Another program that uses SQLite has changed the version, too.
    if (found.version === known.version && !marks.includes(found.mark)) return true;
    this.#known = found;
    return false;
  }

  /** Before the log is emptied: the number is random, so that older copies of the file have others. */
  mark(): void {
    if (!this.#known) return;
    const mark = this.#pragma("application_id");
    const hasNews = mark === 0 || lookAt(`${this.#path}-wal`)?.size !== 0n;
    // The last one may still wait in the log.
    if (!hasNews || mark !== this.#markInFile()) return;
    this.#known.mark = mark;
    this.#pragma(`application_id = ${randomInt(1, 2 ** 31)}`);
  }

  /** Once the log is empty the file has the new mark. One with the last is an older copy. */
  settle(): void {
    if (this.#known) this.#known.mark = Number(this.#pragma("application_id"));
  }

  /** Takes away all locks that SQLite has on the file: its connection is closed first. */
  close(): void {
    if (this.#file !== null) closeSync(this.#file);
    this.#file = null;
  }

  #look({ ino, size, mtimeNs }: BigIntStats): Look {
    return { ino, size, mtimeNs, mark: this.#markInFile(), version: this.#pragma("data_version") };
  }

  #markInFile(): number {
    this.#file ??= openSync(this.#path, "r");
    const mark = Buffer.alloc(4);
    readSync(this.#file, mark, 0, 4, MARK_AT);
    return mark.readInt32BE();
  }
}
