import { globSync, openAsBlob, statSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { keepDatabase, migrate, openDatabase, schema, schemaVersion } from "./cloud/database.ts";
import { startCloud } from "./cloud/server.ts";

const USAGE = `npm run cloud FOLDER     an account's cloud project on this computer

It keeps its account in the folder, and leaves a session.json there, with which a planner is signed in.
CLOUD_PORT=4330 unless set. Agents are allowed on the page of the hosted planner at
CLOUD_SITE=http://127.0.0.1:4320 unless set.`;

/** `npm run cloud`: what a planner needs to be tried with an account. */
export default async function cloud([folder]: string[]) {
  if (!folder) return console.log(USAGE);
  await mkdir(folder, { recursive: true });
  const kept = join(folder, `cloud-${await schemaVersion()}`);
  const earlier = lastKept(folder, kept);
  const database = await openDatabase(earlier ? await openAsBlob(earlier) : undefined);
  if (earlier && earlier !== kept) await migrate(database, (await schema()).later);
  const service = await startCloud({
    database,
    port: Number(process.env.CLOUD_PORT ?? 4330),
    onMail: ({ to, link }) => console.log(`\nE-mail to ${to}: ${link}`),
  });

  const site = process.env.CLOUD_SITE ?? "http://127.0.0.1:4320";
  service.setSite(site);

  const { email, password, stored } = await service.signIn();
  if (!earlier) await writeFile(join(folder, "session.json"), JSON.stringify(stored), { mode: 0o600 });
  console.log(`SUPABASE_URL=${service.url} SUPABASE_PUBLISHABLE_KEY=${service.key} OMBRISK_CLOUD_ORIGIN=${site}

With these and OMBRISK_DB=${join(folder, "ombrisk.db")} a planner is signed in as ${email}.
Elsewhere the password is "${password}", and ${service.url}/codes tells what authenticators show.
With OMBRISK_MODE=web OMBRISK_PUBLIC_ORIGIN=${site} in place of OMBRISK_DB it is the hosted one.`);

  let leaving = false;
  const leave = async () => {
    if (leaving) return;
    leaving = true;
    await keepDatabase(database, kept);
    process.exit();
  };
  for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, leave);
}

/** The account as this version kept it, else as the last one before did. */
function lastKept(folder: string, own: string): string | undefined {
  const all = globSync("cloud-????????", { cwd: folder }).map((name) => join(folder, name));
  if (all.includes(own)) return own;
  return all.sort((one, other) => statSync(other).mtimeMs - statSync(one).mtimeMs)[0];
}
