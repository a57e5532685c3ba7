import { closeSync, fsync, fsyncSync, ftruncateSync, openSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import Driver from "better-sqlite3";
import { replaceFile } from "../../device/protected-files.ts";
import { PlanFileLost } from "../outdated.ts";
import { FileGuard } from "./file-guard.ts";

export type Value = string | number | boolean | null;

/** Whether another program held the file just then. */
export const isBusy = (failure: unknown) =>
  failure instanceof Error && "code" in failure && /^SQLITE_(BUSY|LOCKED)/.test(String(failure.code));

const REPLACED =
  "The file of your plan was replaced while Tavrenly ran. Quit Tavrenly, then start it again to go on with the plan that is there now.";

/** One open SQLite file. Each statement is prepared at its first use and kept as long as the connection. */
export class Connection {
  readonly path: string;
  readonly #driver: Driver.Database;
  readonly #statements = new Map<string, Driver.Statement<unknown[], unknown>>();
  readonly #guard: FileGuard;
  #log: number | null = null;
  #flushing: NodeJS.Timeout | null = null;
  #merging: NodeJS.Timeout | null = null;

  constructor(path: string, options: { readonly?: boolean; fileMustExist?: boolean } = {}) {
    this.path = path;
    this.#driver = new Driver(path, options);
    this.#guard = new FileGuard(path, (source) => this.#driver.pragma(source, { simple: true }));
  }

  all<Row>(sql: string, ...values: Value[]): Row[] {
    return this.#prepared(sql).all(...values.map(bound)) as Row[];
  }

  one<Row>(sql: string, ...values: Value[]): Row | undefined {
    return this.#prepared(sql).get(...values.map(bound)) as Row | undefined;
  }

  run(sql: string, ...values: Value[]): { changes: number; lastInsertRowid: number } {
    const { changes, lastInsertRowid } = this.#prepared(sql).run(...values.map(bound));
    if (!this.inTransaction) {
      this.#flushSoon();
      this.mergeLater();
    }
    return { changes, lastInsertRowid: Number(lastInsertRowid) };
  }

  /** Gives the new row's number. Table and column names come from the code, never from input. */
  insert(table: string, row: Record<string, Value>): number {
    const columns = Object.keys(row);
    const sql = `INSERT INTO ${table} (${columns}) VALUES (${columns.map(() => "?")})`;
    return this.run(sql, ...Object.values(row)).lastInsertRowid;
  }

  /** Several statements without values. */
  exec(script: string): void {
    this.#driver.exec(script);
  }

  /** Lets SQL, triggers above all, call `work` with one value. */
  define<Argument extends Value>(name: string, work: (value: Argument) => void): void {
    this.#driver.function(name, (value) => {
      work(value as Argument);
      return null;
    });
  }

  get inTransaction(): boolean {
    return this.#driver.inTransaction;
  }

  /** All that `work` writes, or nothing. Inside another one it is a part of that. `work` waits for nothing. */
  transaction<T>(work: () => T): T {
    if (this.inTransaction) return work();
    // Taking the write lock at once lets another process finish its own; a lock taken halfway fails instead.
    this.run("BEGIN IMMEDIATE");
    try {
      const result = work();
      this.run("COMMIT");
      return result;
    } catch (error) {
      // After some failures, a full disk for one, SQLite has rolled back by itself.
      if (this.inTransaction) this.run("ROLLBACK");
      throw error;
    }
  }

  /** Copies the whole database. The file appears under its name only once it is complete and on the disk. */
  copyTo(path: string): void {
    const unfinished = join(dirname(path), `ombrisk-copy.${process.pid}.tmp`);
    rmSync(unfinished, { force: true });
    closeSync(openSync(unfinished, "wx", 0o600));
    try {
      this.run("VACUUM INTO ?", unfinished);
      const file = openSync(unfinished, "r+");
      try {
        fsyncSync(file);
      } finally {
        closeSync(file);
      }
      replaceFile(unfinished, path);
    } catch (error) {
      rmSync(unfinished, { force: true });
      throw error;
    }
  }

  /** Waits until a power cut no longer takes back what was written. */
  flush(): void {
    try {
      fsyncSync(this.#openLog());
    } catch {
      // As below.
    }
  }

  close(): void {
    for (const timer of [this.#flushing, this.#merging]) if (timer) clearTimeout(timer);
    try {
      if (this.#merging && this.#driver.open) this.#merge();
    } catch {
      // The next start reads the log.
    }
    this.#driver.close();
    if (this.#log !== null) closeSync(this.#log);
    this.#log = null;
    this.#guard.close();
  }

  /** Fails once the path has another file, or none. */
  checkFile(): void {
    if (this.#driver.open) {
      const found = this.#guard.check();
      if (found === "same") return;
      if (found === "gone") {
        throw new PlanFileLost(
          `The file of your plan, ${this.path}, is gone. Tavrenly goes on once it is back.`,
        );
      }
      this.close();
    }
    throw new PlanFileLost(REPLACED);
  }

  /**
   * Once the writing pauses, the log goes into the database's file: a person may copy that file alone, or put another one
   * in its place, over which SQLite would write what is left in the log.
   */
  mergeLater(): void {
    this.#merging ??= setTimeout(() => {
      try {
        // Another program still reads the log.
        if (!this.#merge()) this.mergeLater();
      } catch (failure) {
        // The log stays valid, and the next write tries again.
        if (isBusy(failure)) this.mergeLater();
      }
    }, 1000).unref();
    this.#merging.refresh();
  }

  /** Answers whether the log is empty now. */
  #merge(): boolean {
    if (this.#guard.isOverwritten()) {
      // SQLite would write what is left in it over the other plan, now or at the next start.
      ftruncateSync(this.#openLog());
      this.#driver.close();
      return true;
    }
    this.#guard.mark();
    const isEmpty = this.one<{ busy: number }>("PRAGMA wal_checkpoint(TRUNCATE)")!.busy === 0;
    if (isEmpty) this.#guard.settle();
    return isEmpty;
  }

  #prepared(sql: string): Driver.Statement<unknown[], unknown> {
    let statement = this.#statements.get(sql);
    if (!statement) {
      statement = this.#driver.prepare(sql);
      this.#statements.set(sql, statement);
    }
    return statement;
  }

  /**
   * A commit survives the end of this process at once, but a power cut only when the log has reached the disk.
   * Waiting for the disk at every commit would hold up the whole server, so it is done beside it.
   */
  #flushSoon(): void {
    this.#flushing ??= setTimeout(() => {
      this.#flushing = null;
      try {
        fsync(this.#openLog(), () => {});
      } catch {
        // No log yet, or no access to it: the system writes it in its own time.
      }
    }, 50).unref();
  }

  #openLog(): number {
    this.#log ??= openSync(`${this.path}-wal`, "r+");
    return this.#log;
  }
}

/** The driver stores every number as a real, which would make the text "7.0" of an id in a text column. */
function bound(value: Value): string | number | bigint | null {
  if (typeof value === "boolean") return value ? 1n : 0n;
  return Number.isSafeInteger(value) ? BigInt(value as number) : value;
}
