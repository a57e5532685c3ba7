import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { readdir, readFile, rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { PGlite } from "@electric-sql/pglite";

const AUTH_SCHEMA = join(import.meta.dirname, "auth-schema.sql");
const MIGRATIONS = join(import.meta.dirname, "../../supabase/migrations");

let made: Promise<Blob> | undefined;

/** A Postgres of its own with the account's schema, or with all that one had which was kept. */
export async function openDatabase(kept?: Blob): Promise<PGlite> {
  if (!kept) made ??= newDatabase();
  const database = await PGlite.create({ loadDataDir: kept ?? (await made) });
  // It would take this computer's.
  await database.exec("set time zone 'UTC'");
  return database;
}

export async function keepDatabase(database: PGlite, path: string) {
  await keep(await database.dumpDataDir("none"), path);
}

/** Another schema has another version. */
export async function schemaVersion(): Promise<string> {
  return createHash("sha256")
    .update((await schema()).join())
    .digest("hex")
    .slice(0, 8);
}

/** Made once and then copied, since that is quicker: in a run of tests by the first that needs it, for all. */
async function newDatabase(): Promise<Blob> {
  const shared = process.env.CLOUD_DATABASE;
  // Read at once: another process that began with us may still put its own there.
  if (shared && existsSync(shared)) return new Blob([await readFile(shared)]);
  const database = await PGlite.create();
  const [authSchema, ...migrations] = await schema();
  await database.exec(authSchema!);
  await migrate(database, migrations);
  const files = await database.dumpDataDir("none");
  await database.close();
  if (shared) await keep(files, shared);
  return files;
}

/** Whoever connects here may do anything. A real project runs the migrations with fewer rights. */
export async function migrate(database: PGlite, migrations: readonly string[]) {
  await database.exec("set role developer");
  for (const migration of migrations) await database.exec(migration);
  await database.exec("reset role");
}

/** The sign-in service's own tables, then the product's migrations in their order. */
export async function schema(): Promise<string[]> {
  const migrations = (await readdir(MIGRATIONS)).sort().map((name) => join(MIGRATIONS, name));
  return Promise.all([AUTH_SCHEMA, ...migrations].map((path) => readFile(path, "utf8")));
}

/** Whoever looks there finds all of it or nothing. */
async function keep(files: Blob, path: string) {
  const growing = `${path}.${process.pid}`;
  await writeFile(growing, files.stream());
  await rename(growing, path);
}
