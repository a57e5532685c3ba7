import { readdir, readFile } from "node:fs/promises";
import { PGlite } from "@electric-sql/pglite";

const AUTH_SCHEMA = new URL("auth-schema.sql", import.meta.url);
const MIGRATIONS = new URL("../../supabase/migrations/", import.meta.url);

let made: Promise<Blob> | undefined;

/** A Postgres of its own with the account's schema. Made once from the migrations and then copied, since that is quicker. */
export async function openDatabase(): Promise<PGlite> {
  made ??= makeDatabase();
  const database = await PGlite.create({ loadDataDir: await made });
  // It would take this computer's.
  await database.exec("set time zone 'UTC'");
  return database;
}

async function makeDatabase(): Promise<Blob> {
  const database = await PGlite.create();
  await database.exec(await readFile(AUTH_SCHEMA, "utf8"));
  // Whoever connects here may do anything. A real project runs the migrations with fewer rights.
  await database.exec("set role developer");
  for (const name of (await readdir(MIGRATIONS)).sort()) {
    await database.exec(await readFile(new URL(name, MIGRATIONS), "utf8"));
  }
  const files = await database.dumpDataDir("none");
  await database.close();
  return files;
}
