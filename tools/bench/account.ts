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
  from generate_series(1, $3::int) n`;

/** Some agents are at work, others have handed back. */
const SESSIONS = `
  with session as (
    insert into sessions (user_id, id, task_id, agent, status, started_at)
    select user_id, to_char(sort_order, 'FM0000000000000000'), id, 'claude', case when sort_order < 6 then 'running' else 'finished' end,
      '2026-12-01T10:00:00'
    from tasks where user_id = $1 and sort_order <= 40
    returning *
  ), event as (
    insert into session_events (user_id, session_id, at, kind, text) select user_id, id, started_at, 'progress', 'At work' from session
  )
  insert into reports (user_id, session_id, task_id, summary, created_at)
  select user_id, id, task_id, 'All is done', started_at from session where status = 'finished'`;

/** Pages of accounts, with how they ask the service; "least" is what the page of the local plan takes. */
const measurements: Measurements = async (local) => {
  const cloud = await startCloud({ delay: DELAY });
  return [...(await pagesWith(1000, cloud, local)), ...(await pagesWith(10_000, cloud, local))];
};

async function pagesWith(tasks: number, cloud: Cloud, local: App): Promise<Case[]> {
  const person = await cloud.signIn({ email: `${tasks}@example.com`, code: "given" });
  const { rows } = await cloud.database.query<{ id: string }>(
    "select id from areas where key = 'WRK' and user_id = $1",
    [person.id],
  );
  const areaId = rows[0]!.id;
  await cloud.database.query(TASKS, [person.id, areaId, tasks]);
  await cloud.database.query(SESSIONS, [person.id]);
  const folder = newFolder();
  writeFileSync(join(folder, "data/session.json"), JSON.stringify(person.stored));
  const env = { SUPABASE_URL: cloud.url, SUPABASE_PUBLISHABLE_KEY: cloud.key };
  const app = await startApp({ folder, env });
  const changeElsewhere = () =>
    cloud.database.query("update tasks set title = $2 where user_id = $1 and sort_order = 1", [
      person.id,
      `New title ${performance.now()}`,
    ]);

  const cases: Case[] = [];
  for (const [page, path] of PAGES) {
    const get = (from: App, at: string) => async () => (await from.request(at)).text();
    const run = get(app, path.replace("/area/work", `/area/${areaId}`));
    for (const [state, before] of [
      ["", undefined],
      [", changed", changeElsewhere],
    ] as const) {
      const asked = await leastAsked(cloud, run, before);
      const name = `${tasks / 1000},000 tasks, ${page}${state}: ${asked}`;
      cases.push({ name, before, run, least: get(local, path) });
    }
  }
  return cases;
}

/** In how many rounds the service is asked, and for how much. The server's own work asks it now and then, too. */
async function leastAsked({ requests }: Cloud, work: () => Promise<unknown>, before?: () => unknown) {
  const asked: { rounds: number; size: number }[] = [];
  for (let time = 0; time < 5; time++) {
    await before?.();
    const earlier = requests.length;
    await work();
    const made = requests.slice(earlier);
    asked.push({ rounds: roundsOf(made), size: made.reduce((sum, { size }) => sum + size, 0) });
  }
  const { rounds, size } = asked.sort((a, b) => a.rounds - b.rounds || a.size - b.size)[0]!;
  return `${rounds} rounds, ${Math.ceil(size / 1000)} kB`;
}

/** How many of the requests follow one another, each begun once another had its answer. */
function roundsOf(requests: Cloud["requests"]): number {
  const rounds: { ended: number; number: number }[] = [];
  for (const { began, ended } of requests) {
    const earlier = rounds.filter((other) => other.ended <= began).map(({ number }) => number);
    rounds.push({ ended: ended ?? Number.POSITIVE_INFINITY, number: Math.max(0, ...earlier) + 1 });
  }
  return Math.max(0, ...rounds.map(({ number }) => number));
}

export default measurements;
