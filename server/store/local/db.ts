import { chmodSync, mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { endReplacing } from "../../device/bindings.ts";
import { deviceConfig } from "../../device/config.ts";
import { dataDir } from "../../device/data-dir.ts";
import { processWide } from "../../process/process-wide.ts";
import { addColumns, migrate, once } from "./migrate.ts";
import { SCHEMA } from "./schema.ts";
import { seedLocal } from "./seed.ts";
import { Connection, isBusy } from "./sqlite.ts";

export function localDbPath(): string {
  return process.env.OMBRISK_DB || join(dataDir(), "ombrisk.db");
}

const held = processWide("local-db", () => {
  const slot = { connection: null as Connection | null };
  // Closing empties the log.
  process.on("exit", () => slot.connection?.close());
  return slot;
});

/** This process's one connection to the local plan. The first call opens the file and brings it up to date. */
export function db(): Connection {
  held.connection ??= open(localDbPath());
  if (!held.connection.inTransaction) held.connection.checkFile();
  return held.connection;
}

/** Counts how often the plan was replaced. Tasks and activities are numbered from 1 again each time. */
export function planNumber(connection = db()): number {
  return connection.one<{ user_version: number }>("PRAGMA main.user_version")!.user_version;
}

/**
 * Decides whose folders are right after the plan was replaced, or was about to be. Only once the disk has the plan: after
 * a power cut the one from before could be back, with the folders of the new one.
 */
export function settleReplacing(connection: Connection): void {
  if (!deviceConfig().replaced) return;
  connection.flush();
  endReplacing(planNumber(connection));
}

const TRY_AGAIN = 25;
const PATIENCE = 15_000;

const LOCKED = "Another program is using the file of your plan. Try again once it is done.";

/**
 * Does `work` again for as long as another program holds the file, while all else goes on: SQLite would wait in the
 * only thread. It has to write in one step, so that nothing of it is done twice.
 */
export async function patiently<T>(work: () => T): Promise<T> {
  const end = performance.now() + PATIENCE;
  while (true) {
    try {
      return work();
    } catch (failure) {
      if (!isBusy(failure)) throw failure;
      if (performance.now() > end) throw new Error(LOCKED);
    }
    await new Promise((next) => setTimeout(next, TRY_AGAIN));
  }
}

/** Writes all that `work` writes, or nothing. `work` waits for nothing. */
export function tx<T>(work: () => T): T {
  return db().transaction(work);
}

function open(path: string): Connection {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  const connection = new Connection(path);
  try {
    keepPrivate(path);
    // Syncing at each commit is left out: the connection does it beside the server's work.
    connection.exec(
      "PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA foreign_keys = ON; PRAGMA busy_timeout = 3000;",
    );
    // An index of the schema may be on one of them.
    addColumns(connection);
    connection.exec(SCHEMA);
    once(connection, "seeded", () => {
      // Earlier versions could be stopped between filling a file and marking it.
      if (connection.one("SELECT 1 FROM areas")) return;
      seedLocal(connection, process.env.OMBRISK_SEED === "empty" ? "empty" : "sample");
    });
    migrate(connection);
    settleReplacing(connection);
    connection.exec("PRAGMA busy_timeout = 0");
    // A process that was killed has left its log.
    connection.mergeLater();
    return connection;
  } catch (error) {
    // The next call starts again with a connection that nothing has gone wrong on.
    connection.close();
    throw error;
  }
}

function keepPrivate(path: string): void {
  try {
    chmodSync(path, 0o600);
  } catch {
    // A file of another owner, or a disk without rights: the plan opens all the same.
  }
}
