import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { type App, newFolder, startApp } from "../../tests/app.ts";
import type { Case, Measurements } from "../bench.ts";
import { type Cloud, startCloud } from "../cloud/server.ts";
import { PAGES } from "./lists.ts";

/** How far away the account's service is, in milliseconds. */
const DELAY = 40;

const TASKS = `
  insert into tasks (user_id, area_id, created_at, updated_at, title, status, planned_date, sort_order, completed_at)
  select $1, $2, '2026-12-01T10:00:00', '2026-12-01T10:00:00', 'Task ' || n, case when n % 3 = 0 then 'done' else 'todo' end,
    case when n % 4 = 0 then to_char(current_date + n % 14, 'YYYY-MM-DD') end, n,
    case when n % 3 = 0 then to_char(current_date - 4, 'YYYY-MM-DD"T"10:00:00') end
  from generate_series(1, 1000) n`;

/** Pages of an account with 1,000 tasks; "least" is what the page of the local plan takes. */
const measurements: Measurements = async (local) => {
  const cloud = await startCloud({ delay: DELAY });
  const person = await cloud.signIn({ code: "given" });
  const { rows } = await cloud.database.query<{ id: string }>("select id from areas where key = 'WRK'");
  const areaId = rows[0]!.id;
  await cloud.database.query(TASKS, [person.id, areaId]);
  const folder = newFolder();
  writeFileSync(join(folder, "data/session.json"), JSON.stringify(person.stored));
  const env = { SUPABASE_URL: cloud.url, SUPABASE_PUBLISHABLE_KEY: cloud.key };
  const app = await startApp({ folder, env });

  const cases: Case[] = [];
  for (const [name, path] of PAGES) {
    const get = (from: App, at: string) => async () => (await from.request(at)).text();
    const run = get(app, path.replace("/area/work", `/area/${areaId}`));
    const rounds: number[] = [];
    for (let time = 0; time < 5; time++) rounds.push(await roundsOf(cloud, run));
    // The server's own work asks the service now and then, too.
    cases.push({ name: `${name}: ${Math.min(...rounds)} rounds`, run, least: get(local, path) });
  }
  return cases;
};

/** How many requests to the service follow one another, each begun once another had its answer. */
async function roundsOf({ requests }: Cloud, work: () => Promise<unknown>): Promise<number> {
  const before = requests.length;
  await work();
  const rounds: { ended: number; number: number }[] = [];
  for (const { began, ended } of requests.slice(before)) {
    const earlier = rounds.filter((other) => other.ended <= began).map(({ number }) => number);
    rounds.push({ ended: ended ?? Number.POSITIVE_INFINITY, number: Math.max(0, ...earlier) + 1 });
  }
  return Math.max(0, ...rounds.map(({ number }) => number));
}

export default measurements;
