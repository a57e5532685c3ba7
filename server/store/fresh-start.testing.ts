import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { processWide } from "../process/process-wide.ts";
import type { Connection } from "./local/sqlite.ts";

/** For tests: from here on the store works as in a server that has just started on this data folder. */
export function freshStart({
  folder = mkdtempSync(join(tmpdir(), "store-")),
  seed = "empty",
}: {
  folder?: string;
  seed?: "empty" | "sample";
} = {}): string {
  const held = processWide("local-db", () => ({ connection: null as Connection | null }));
  held.connection?.close();
  held.connection = null;
  processWide("device-config", () => ({ config: null as unknown })).config = null;
  processWide("last-states", () => new Map()).clear();
  process.env.OMBRISK_DB = join(folder, "ombrisk.db");
  process.env.OMBRISK_SEED = seed;
  return folder;
}
