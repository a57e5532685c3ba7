import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { readdir, readFile, rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { PGlite } from "@electric-sql/pglite";

const MIGRATIONS = join(import.meta.dirname, "../../supabase/migrations");

/** Those of the first version. Whoever has run them runs all others, whichever of these they have run before. */
const FIRST = 6;

/** What the sign-in service has of its own, and the product's migrations in their order. */
type Schema = { service: string; migrations: string[] };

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
    .update(JSON.stringify(await schema()))
    .digest("hex")
    .slice(0, 8);
}

/** Made once and then copied, since that is quicker: in a run of tests by the first that needs it, for all. */
async function newDatabase(): Promise<Blob> {
  const shared = process.env.CLOUD_DATABASE;
  // Read at once: another process that began with us may still put its own there.
  if (shared && existsSync(shared)) return new Blob([await readFile(shared)]);
  const database = await PGlite.create();
  const { first, later } = await schema();
  await migrate(database, first);
  await migrate(database, later);
  const files = await database.dumpDataDir("none");
  await database.close();
  if (shared) await keep(files, shared);
  return files;
}

/** Whoever connects here may do anything. A real project runs the migrations with fewer rights. */
export async function migrate(database: PGlite, { service, migrations }: Schema) {
  await database.exec(service);
  await database.exec("set role developer");
  for (const migration of migrations) await database.exec(migration);
  await database.exec("reset role");
}

/** A database of the first version, or of any since, has all of this one once `later` has run. */
export async function schema(): Promise<{ first: Schema; later: Schema }> {
  const names = (await readdir(MIGRATIONS)).sort();
  const migrations = await Promise.all(names.map((name) => readFile(join(MIGRATIONS, name), "utf8")));
  const ofService = (name: string) => readFile(join(import.meta.dirname, name), "utf8");
  return {
    first: { service: await ofService("auth-schema.sql"), migrations: migrations.slice(0, FIRST) },
    later: { service: await ofService("auth-additions.sql"), migrations: migrations.slice(FIRST) },
  };
}

/** Whoever looks there finds all of it or nothing. */
async function keep(files: Blob, path: string) {
  const growing = `${path}.${process.pid}`;
  await writeFile(growing, files.stream());
  await rename(growing, path);
}
