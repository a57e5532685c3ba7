import { randomUUID } from "node:crypto";
import type { PGlite } from "@electric-sql/pglite";

type Row = Record<string, unknown>;
type SignIn = {
  user: string;
  /** The authenticator whose code was entered. */
  factor?: string | null;
  /** In seconds, as are all ages. */
  age?: number;
  codeAge?: number;
  /** The agent's client at the sign-in service. */
  client?: string;
};
export type Asker = Awaited<ReturnType<typeof signIn>>;

/** The first value of the first row, asked as the service itself, which no rule binds. */
export async function lookUp<T = unknown>(database: PGlite, statement: string, ...values: unknown[]) {
  const { rows } = await database.query<Row>(statement, values);
  return Object.values(rows[0] ?? {})[0] as T;
}

export const signUp = (database: PGlite) =>
  lookUp<string>(database, "insert into auth.users default values returning id");

export const addAuthenticator = (database: PGlite, user: string, { type = "totp", age = 86_400 } = {}) =>
  lookUp<string>(
    database,
    `insert into auth.mfa_factors (user_id, factor_type, status, created_at)
    values ($1, $2, 'verified', now() - make_interval(secs => $3)) returning id`,
    user,
    type,
    age,
  );

/** Asks the database as the row interface does for the bearer of this sign-in's token. */
export async function signIn(database: PGlite, { user, factor, age = 0, codeAge = age, client }: SignIn) {
  const session = randomUUID();
  const aal = factor ? "aal2" : "aal1";
  await database.query(
    `insert into auth.sessions (id, user_id, aal, factor_id, oauth_client_id, created_at)
    values ($1, $2, $3, $4, $5, now() - make_interval(secs => $6))`,
    [session, user, aal, factor, client, age],
  );
  const step = (method: string, secondsAgo: number) => ({
    method,
    timestamp: Math.floor(Date.now() / 1000) - secondsAgo,
  });
  const amr = [step("password", age), ...(factor ? [step("totp", codeAge)] : [])];
  // Without the `client_id` that an agent's token may have: its sign-in's row says whose it is.
  const claims = JSON.stringify({ sub: user, session_id: session, aal, amr });

  const rows = <T = Row>(statement: string, ...values: unknown[]): Promise<T[]> =>
    database.transaction(async (tx) => {
      await tx.query(
        "select set_config('role', 'authenticated', true), set_config('request.jwt.claims', $1, true)",
        [claims],
      );
      return (await tx.query<T>(statement, values)).rows;
    });
  return {
    session,
    rows,
    value: async <T = unknown>(statement: string, ...values: unknown[]) =>
      Object.values((await rows(statement, ...values))[0] ?? {})[0] as T,
    insert: async (table: string, record: Row) => {
      const places = Object.keys(record).map((_, at) => `$${at + 1}`);
      const statement = `insert into ${table} (${Object.keys(record)}) values (${places}) returning *`;
      return (await rows(statement, ...Object.values(record)))[0]!;
    },
  };
}

/** A row in every table that a person can write. */
export async function fillAccount(person: Asker) {
  const stamp = "2026-03-05T07:30:00";
  const device_id = await person.value<string>("select register_device('Desk', 'windows')");
  const area_id = await person.value("select id from areas order by sort limit 1");
  const project_id = (await person.insert("projects", { area_id, name: "House" })).id;
  const task = { title: "Paint", area_id, project_id, created_at: stamp, updated_at: stamp };
  const task_id = (await person.insert("tasks", task)).id;
  const to_task_id = (
    await person.insert("tasks", { ...task, area_id: null, related_project_id: project_id })
  ).id;
  const session_id = "00000000000000aa";
  await person.insert("subtasks", { task_id, title: "Brush" });
  await person.insert("edges", { from_task_id: task_id, to_task_id });
  await person.insert("events", {
    title: "Gym",
    area_id,
    start_at: "2026-03-05T07:30",
    end_at: "2026-03-05T08:30",
  });
  await person.insert("settings", { key: "workStart", value: '"08:00"' });
  await person.insert("preferences", { topic: "Tone", text: "Short", updated_at: stamp });
  const session = {
    id: session_id,
    task_id,
    device_id,
    agent: "claude",
    status: "running",
    started_at: stamp,
  };
  await person.insert("sessions", session);
  await person.insert("session_events", { session_id, at: stamp, kind: "started" });
  await person.insert("session_asks", {
    session_id,
    device_id,
    kind: "question",
    text: "Red?",
    expires_at: "2099-01-01",
  });
  const report_id = (
    await person.insert("reports", { session_id, task_id, summary: "Done", created_at: stamp })
  ).id;
  const image = { id: session_id, file: "a.png", mime: "image/png", bytes: 9, created_at: stamp };
  await person.insert("attachments", { ...image, task_id, session_id, report_id, device_id });
  const request = { device_id, task_id, requested_via: "web" };
  await person.insert("launch_requests", { ...request, agent: "claude" });
  await person.insert("folder_requests", { ...request, folder: "D:\\house" });
  await person.insert("task_note_requests", { device_id, task_id, task_created_at: stamp, display_id: "1" });
  await person.insert("push_keys", { public_key: "a", private_key: "b" });
  await person.insert("push_subscriptions", {
    endpoint: `https://push.test/${device_id}`,
    p256dh: "a",
    auth: "b",
  });
  await person.rows("select save_account_copy('empty')");
  return { device_id, area_id, project_id, task_id, session_id };
}

/** A client that asked the service for a person's leave. */
export async function askForLogin(database: PGlite) {
  const client = await lookUp<string>(
    database,
    "insert into auth.oauth_clients (client_name, redirect_uris) values ('Claude', '') returning id",
  );
  await database.query(
    `insert into auth.oauth_authorizations (authorization_id, client_id, redirect_uri, scope)
    values ($1, $2, 'http://localhost:9/back', 'openid')`,
    [client, client],
  );
  return client;
}
