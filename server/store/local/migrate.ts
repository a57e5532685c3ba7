import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { setProjectFolder, setTaskFolder } from "../../device/bindings.ts";
import { commandProblem, type DeviceConfig, deviceConfig, updateDevice } from "../../device/config.ts";
import { randomId } from "../../device/random-id.ts";
import { isTerminal } from "../../domain/computers.ts";
import { nowStamp } from "../../domain/dates.ts";
import { readJson } from "../../domain/json.ts";
import { EARLIER_PALETTE } from "../../domain/palette.ts";
import { SETTING_KEYS } from "../../domain/settings.ts";
import { processWide } from "../../process/process-wide.ts";
import { SCHEMA } from "./schema.ts";
import { Connection } from "./sqlite.ts";

type Step = "seeded" | "stronger-colors" | "adopted";

/** Brings a file written by an earlier version up to date. */
export function migrate(connection: Connection): void {
  once(connection, "stronger-colors", () => recolour(connection));
  if (isDone(connection, "adopted")) return;
  moveToDevice(connection);
  keepBeforeUpgrade(connection);
  once(connection, "adopted", () => convert(connection));
}

/** Does a step that a file needs once, in one transaction with its mark. */
export function once(connection: Connection, step: Step, work: () => void): void {
  if (isDone(connection, step)) return;
  connection.transaction(() => {
    // Another process may have done it while this one waited for the file.
    if (isDone(connection, step)) return;
    work();
    connection.run("INSERT INTO meta (key, value) VALUES (?, ?)", step, nowStamp());
  });
}

function isDone(connection: Connection, step: Step): boolean {
  return connection.one("SELECT 1 FROM meta WHERE key = ?", step) !== undefined;
}

/** Adds the columns that came after a table's first release. */
export function addColumns(connection: Connection): void {
  if (missingColumns(connection).length === 0) return;
  connection.transaction(() => {
    // Another server may have added them while this one waited for the file.
    for (const { table, column } of missingColumns(connection)) {
      connection.exec(`ALTER TABLE ${table} ADD COLUMN ${column}`);
    }
  });
}

/** What the tables of a file lack of the schema, each column as it is declared there. */
function missingColumns(connection: Connection): { table: string; column: string }[] {
  const current = new Connection(":memory:");
  current.exec(SCHEMA);
  const tables = current.all<{ name: string; sql: string }>(
    "SELECT name, sql FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%'",
  );
  const missing = tables.flatMap(({ name: table, sql }) => {
    const there = columnsIn(connection, table);
    // The schema makes a missing table by itself.
    if (there.length === 0) return [];
    const names = columnsIn(current, table).filter((name) => !there.includes(name));
    return names.map((name) => ({ table, column: new RegExp(`^ *(${name} .*?),?$`, "m").exec(sql)![1]! }));
  });
  current.close();
  return missing;
}

const columnsIn = (connection: Connection, table: string) =>
  connection.all<{ name: string }>(`PRAGMA table_info(${table})`).map(({ name }) => name);

function recolour(connection: Connection): void {
  for (const [earlier, current] of Object.entries(EARLIER_PALETTE)) {
    connection.run("UPDATE areas SET color = ? WHERE upper(color) = ?", current, earlier);
    connection.run("UPDATE projects SET color = ? WHERE upper(color) = ?", current, earlier);
  }
}

/** What earlier versions kept of this computer among the plan's settings. */
export function settingsOfDevice(settings: ReadonlyMap<string, unknown>): Partial<DeviceConfig> {
  const terminal = settings.get("terminal");
  const claudeCommand = settings.get("claudeCommand");
  const codexCommand = settings.get("codexCommand");
  return {
    ...(isTerminal(terminal) && { terminal }),
    ...(isCommand(claudeCommand) && { claudeCommand }),
    ...(isCommand(codexCommand) && { codexCommand }),
    ...(settings.get("importOffered") === true && { importOffered: true }),
  };
}

/** Earlier versions kept this computer's commands, folders and owner token in the plan's file. */
function moveToDevice(connection: Connection): void {
  const old = new Map(
    connection
      .all<{ key: string; value: string }>("SELECT key, value FROM settings")
      .map((row) => [row.key, readJson(row.value)]),
  );
  if (deviceConfig().userId === null) {
    const ownerToken = old.get("mcpToken");
    updateDevice({
      ...settingsOfDevice(old),
      ...(typeof ownerToken === "string" && /^[\w-]{24,200}$/.test(ownerToken) && { ownerToken }),
    });
  }
  forgetOwnerToken(connection);

  type Placed<Id> = { id: Id; folder: string };
  const placed = <Id>(table: string) =>
    connection
      .all<Placed<Id>>(`SELECT id, folder FROM ${table} WHERE folder IS NOT NULL`)
      .map(({ id, folder }) => ({ id, folder: folder.trim() }))
      .filter(({ folder }) => folder);
  // A folder that is gone from this computer is dropped.
  for (const { id, folder } of placed<string>("projects")) setProjectFolder(id, folder);
  for (const { id, folder } of placed<number>("tasks")) setTaskFolder("local", id, folder);
}

/** The token opens the MCP server, so it stays neither in the copy made next nor in the file's free pages. */
function forgetOwnerToken(connection: Connection): void {
  connection.exec(`
    PRAGMA secure_delete = ON;
    DELETE FROM settings WHERE key = 'mcpToken';
    PRAGMA wal_checkpoint(TRUNCATE);
    PRAGMA secure_delete = OFF;
  `);
}

/** One copy in each process: a conversion that keeps failing must not fill the disk with them. */
function keepBeforeUpgrade(connection: Connection): void {
  processWide(`before-upgrade ${connection.path}`, () => {
    const path = join(dirname(connection.path), `ombrisk-before-upgrade-${fileStamp()}.db`);
    const planned = connection.one("SELECT 1 FROM projects UNION ALL SELECT 1 FROM tasks LIMIT 1");
    if (planned && !existsSync(path)) connection.copyTo(path);
    return path;
  });
}

/** The local time now as it stands in the names of copies: 20260305-143007. */
export function fileStamp(): string {
  return nowStamp().replace(/[-:]/g, "").replace("T", "-");
}

function convert(connection: Connection): void {
  connection.exec("PRAGMA defer_foreign_keys = ON");
  const sessions = connection.all<{ id: string }>(
    "SELECT id FROM sessions WHERE length(id) <> 16 OR id GLOB '*[^0-9a-f]*'",
  );
  for (const { id } of sessions) {
    const renewed = randomId();
    connection.run("UPDATE sessions SET id = ? WHERE id = ?", renewed, id);
    connection.run(
      "UPDATE sessions SET continues_session_id = ? WHERE continues_session_id = ?",
      renewed,
      id,
    );
    for (const table of ["session_events", "reports", "attachments", "session_asks"]) {
      connection.run(`UPDATE ${table} SET session_id = ? WHERE session_id = ?`, renewed, id);
    }
  }
  connection.run("UPDATE projects SET folder = NULL, flow_on = 0, device_id = NULL");
  connection.run("UPDATE tasks SET folder = NULL, device_id = NULL");
  connection.run("UPDATE sessions SET device_id = NULL");
  connection.run(
    "DELETE FROM settings WHERE key NOT IN (SELECT value FROM json_each(?))",
    JSON.stringify(SETTING_KEYS),
  );
}

function isCommand(value: unknown): value is string {
  return typeof value === "string" && commandProblem(value) === null;
}
