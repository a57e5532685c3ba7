import type { PGlite } from "@electric-sql/pglite";
import { afterAll, beforeAll, expect, test } from "vitest";
import {
  type Asker,
  addAuthenticator,
  askForLogin,
  fillAccount,
  lookUp,
  signIn,
  signUp,
} from "./account.testing.ts";
import { openDatabase } from "./database.ts";

let database: PGlite;
beforeAll(async () => {
  database = await openDatabase();
});
afterAll(() => database.close());

const ROW_RULES = /row-level security/;
const NOT_ITS_PLACE = "That computer isn't signed in to Tavrenly.";

/** Somebody who may control computers, signed in at one for longer than a code counts as new. */
async function withAuthenticator() {
  const user = await signUp(database);
  const factor = await addAuthenticator(database, user);
  const again = (sign: { age?: number; codeAge?: number; factor?: string | null } = {}) =>
    signIn(database, { user, factor, age: 600, ...sign });
  return { user, factor, again, person: await again() };
}

/** An agent that the person let in. */
async function connect(person: Asker, user: string) {
  const client = await askForLogin(database);
  const approved = await person.value<{ login: string }>("select approve_agent_login($1)", client);
  return { client, login: approved.login, agent: await signIn(database, { user, client }) };
}

const tables = async () =>
  (
    await database.query<{ name: string }>(
      "select tablename as name from pg_tables where schemaname = 'public'",
    )
  ).rows.map(({ name }) => name);

const UNREADABLE = ["agent_logins", "arrivals"];

/** The tables in which somebody finds rows. */
async function readable(asker: Asker) {
  const found: string[] = [];
  for (const name of await tables()) {
    const count = await asker.value<number>(`select count(*) from ${name}`).catch((error: Error) => {
      expect(UNREADABLE.map((name) => `permission denied for table ${name}`)).toContain(error.message);
    });
    if (count) found.push(name);
  }
  return found;
}

test("Only who finished signing in to an account reads its rows, an agent no keys and copies", async () => {
  const { user, person, again } = await withAuthenticator();
  const fresh = await again({ codeAge: 1 });
  await fillAccount(fresh);
  await fresh.rows("select begin_arrival(gen_random_uuid(), '{}')");
  await fresh.rows("select save_together(gen_random_uuid(), '[]')");
  const { agent, login } = await connect(person, user);
  for (const name of await tables()) {
    expect(
      await lookUp(database, `select count(*) from ${name} where user_id = $1`, user),
      name,
    ).toBeGreaterThan(0);
  }

  const all = (await tables()).filter((name) => !UNREADABLE.includes(name));
  expect(await readable(person)).toEqual(all);
  const forPersons = ["account_copies", "key_counters", "push_keys", "push_subscriptions"];
  expect(await readable(agent)).toEqual(all.filter((name) => !forPersons.includes(name)));
  await expect(person.rows("select data from account_copies")).rejects.toThrow("permission denied");

  const stranger = await signIn(database, { user: await signUp(database) });
  expect(await readable(stranger)).toEqual(["areas"]);
  expect(await stranger.value("select count(*) from areas")).toBe(5);
  const withoutCode = await again({ factor: null });
  const uninvited = signIn(database, { user, client: await askForLogin(database) });
  await expect(uninvited).rejects.toThrow("Nobody allowed this agent.");
  await person.rows("select revoke_agent_login($1)", login);
  const ended = await again();
  await database.query("delete from auth.sessions where id = $1", [ended.session]);
  const past = await again();
  await database.query("update auth.sessions set not_after = now() where id = $1", [past.session]);
  for (const [name, asker] of Object.entries({ withoutCode, agent, ended, past })) {
    expect(await readable(asker), name).toEqual([]);
  }
  await database.transaction(async (tx) => {
    await tx.query("set local role anon");
    await expect(tx.query("select from areas")).rejects.toThrow("permission denied");
  });
});

test("Computers are controlled with an authenticator from before the sign-in, and by agents that such a person let in", async () => {
  const { user, factor, person } = await withAuthenticator();
  const newer = await addAuthenticator(database, user, { age: 60 });
  const backupCode = await addAuthenticator(database, user, { type: "recovery_code" });
  const plain = await signUp(database);
  const plainPerson = await signIn(database, { user: plain });
  const askers = {
    person,
    agent: (await connect(person, user)).agent,
    withNewer: await signIn(database, { user, factor: newer, age: 600 }),
    withBackupCode: await signIn(database, { user, factor: backupCode, age: 600 }),
    plainPerson,
    plainAgent: (await connect(plainPerson, plain)).agent,
  };
  const may = Object.entries(askers).map(async ([name, asker]) => [
    name,
    await asker.value("select can_control_computers()"),
  ]);
  expect(Object.fromEntries(await Promise.all(may))).toEqual({
    person: true,
    agent: true,
    withNewer: false,
    withBackupCode: false,
    plainPerson: false,
    plainAgent: false,
  });
  await expect(plainPerson.rows("select register_device('Desk', 'windows')")).rejects.toThrow(
    "two-factor code first",
  );

  // Once an older authenticator has proven the sign-in, a code of a newer one takes nothing from it, and gives nothing.
  const device_id = await person.value("select register_device('Desk', 'windows')");
  const fresh = await signIn(database, { user, factor, age: 600, codeAge: 1 });
  const change = (columns: string, value: unknown) =>
    database.query(`update auth.sessions set ${columns} = $2 where id = $1`, [fresh.session, value]);
  await change("factor_id", newer);
  expect(await fresh.value("select can_control_computers()")).toBe(true);
  const request = { device_id, task_id: 1, agent: "claude", requested_via: "web" };
  await expect(fresh.insert("launch_requests", request)).rejects.toThrow(ROW_RULES);
  await change("aal", "aal1");
  expect(await fresh.value("select can_control_computers()")).toBe(false);
});

test("A request to a computer wants a new code unless the computer does without, and agents only ask for new sessions", async () => {
  const { user, person, again } = await withAuthenticator();
  const { agent } = await connect(person, user);
  const device_id = await person.value("select register_device('Desk', 'windows')");
  const request = { device_id, task_id: 1, agent: "claude", requested_via: "web" };
  const fromAgent = { ...request, requested_via: "agent" };

  await expect(person.insert("launch_requests", request)).rejects.toThrow(ROW_RULES);
  const sent = await (await again({ codeAge: 200 })).insert("launch_requests", request);
  expect(sent).toMatchObject({ status: "pending", fresh_code: true });
  expect(Number(sent.expires_at) - Number(sent.requested_at)).toBe(600_000);
  await expect(agent.insert("launch_requests", fromAgent)).rejects.toThrow(ROW_RULES);

  await person.rows("update devices set remote_code = false");
  expect(await person.insert("launch_requests", request)).toMatchObject({ fresh_code: false });
  await expect(person.insert("launch_requests", { ...request, fresh_code: true })).rejects.toThrow(
    "permission denied",
  );
  expect(await agent.insert("launch_requests", fromAgent)).toMatchObject({ fresh_code: false });
  const folder = { device_id, task_id: 1, folder: "D:\\house" };
  expect(await agent.insert("folder_requests", { ...folder, requested_via: "agent" })).toBeDefined();
  const refused = [
    agent.insert("launch_requests", request),
    agent.insert("launch_requests", { ...fromAgent, kind: "resume" }),
    agent.insert("folder_requests", { ...folder, requested_via: "web" }),
  ];
  await Promise.all(refused.map((insert) => expect(insert).rejects.toThrow(ROW_RULES)));

  const settle = "update launch_requests set status = $1 where id = $2 returning status";
  expect(await agent.rows(settle, "denied", sent.id)).toEqual([]);
  expect(await person.rows(settle, "launched", sent.id)).toHaveLength(1);
  expect(await person.rows(settle, "denied", sent.id)).toEqual([]);
  await person.rows("select revoke_device($1)", device_id);
  await expect((await again({ codeAge: 1 })).insert("launch_requests", request)).rejects.toThrow(ROW_RULES);
});

test("An ask is answered once and in time: on its computer, or elsewhere with a new code if it may be", async () => {
  const { user, person, again } = await withAuthenticator();
  const { agent } = await connect(person, user);
  const { session_id, device_id } = await fillAccount(await again({ codeAge: 1 }));
  const elsewhere = await again();
  await elsewhere.rows("select claim_device($1)", device_id);
  const withCode = await again({ codeAge: 1 });
  const ask = async (more = {}) => {
    const question = { session_id, device_id, kind: "question", text: "Red?", expires_at: "2099-01-01" };
    return (await person.insert("session_asks", { ...question, remote_ok: true, ...more })).id;
  };
  const answer = async (asker: Asker, id: unknown) =>
    asker.value(
      "update session_asks set status = 'answered', answer = 'Yes' where id = $1 returning answered_via",
      id,
    );
  const tooLate = "This was answered already, or the agent stopped waiting for it.";

  const onlyHere = await ask({ remote_ok: false });
  await expect(answer(withCode, onlyHere)).rejects.toThrow(ROW_RULES);
  await expect(answer(elsewhere, onlyHere), "the sign-in that has the computer now").rejects.toThrow(
    ROW_RULES,
  );
  expect(await answer(person, onlyHere)).toBe("computer");

  const anywhere = await ask();
  await expect(answer(agent, anywhere)).rejects.toThrow(ROW_RULES);
  await expect(answer(elsewhere, anywhere)).rejects.toThrow(ROW_RULES);
  await expect(agent.rows("update session_asks set answer = 'Yes' where id = $1", anywhere)).rejects.toThrow(
    ROW_RULES,
  );
  expect(await answer(withCode, anywhere)).toBe("elsewhere");
  await expect(answer(person, anywhere)).rejects.toThrow(tooLate);
  await expect(answer(person, await ask({ expires_at: "2020-01-01" }))).rejects.toThrow(tooLate);

  // Without an authenticator, a computer isn't among the account's.
  const plain = await signUp(database);
  const atComputer = await signIn(database, { user: plain });
  const task = await atComputer.insert("tasks", { title: "Tea", created_at: "a", updated_at: "a" });
  const session = { id: session_id, task_id: task.id, agent: "claude", status: "running", started_at: "a" };
  await atComputer.insert("sessions", session);
  const question = { session_id, kind: "question", text: "Red?", remote_ok: true, expires_at: "2099-01-01" };
  const { id } = await atComputer.insert("session_asks", question);
  await expect(answer(await signIn(database, { user: plain }), id)).rejects.toThrow(ROW_RULES);
  expect(await answer(atComputer, id)).toBe("computer");
});

test("A computer that signs in again stays the same one, and signing it out ends what waits for it", async () => {
  const { user, person, again } = await withAuthenticator();
  const { agent } = await connect(person, user);
  const { device_id } = await fillAccount(await again({ codeAge: 1 }));
  const second = await person.value("select register_device('Laptop', 'windows')");
  expect(await person.value("select register_device('Laptop', 'windows')")).toBe(second);
  const defaults = () => person.rows("select name from devices where is_default");
  expect(await defaults()).toEqual([{ name: "Desk" }]);
  await person.rows("update devices set is_default = true where id = $1", second);
  expect(await defaults()).toEqual([{ name: "Laptop" }]);
  expect(await agent.rows("update devices set remote_start = 'auto' returning id")).toEqual([]);

  const later = await again();
  await later.rows("select claim_device($1)", device_id);
  await expect(agent.rows("select revoke_device($1)", device_id)).rejects.toThrow("two-factor code first");
  await person.rows("select revoke_device($1)", device_id);
  expect(await later.rows("select id from devices")).toEqual([]);
  for (const table of ["launch_requests", "folder_requests", "task_note_requests", "session_asks"]) {
    const status = table === "launch_requests" ? "canceled" : "expired";
    expect(await person.rows(`select status from ${table}`), table).toEqual([{ status }]);
  }
  const decided = "select decided_at from launch_requests union all select decided_at from folder_requests";
  expect(await person.rows(decided)).toEqual(Array(2).fill({ decided_at: expect.any(Date) }));
  await expect(person.rows("select claim_device($1)", device_id)).rejects.toThrow(NOT_ITS_PLACE);
  expect(await person.rows("update devices set name = 'Old' where id = $1 returning id", device_id)).toEqual(
    [],
  );
});

test("A computer gets its place back at a new sign-in, but not while another machine is at work in it", async () => {
  const { person, again } = await withAuthenticator();
  const device = await person.value("select register_device('Desk', 'windows')");
  const claim = (asker: Asker, before: string | null) =>
    asker.rows("select claim_device($1, $2)", device, before);
  const seen = (ago: string) =>
    database.query("update devices set last_seen_at = now() - $2::interval where id = $1", [device, ago]);

  await seen("1 minute");
  const second = await again();
  await expect(claim(second, second.session)).rejects.toThrow(NOT_ITS_PLACE);
  await claim(second, person.session);
  await expect(claim(person, person.session)).rejects.toThrow(NOT_ITS_PLACE);
  await seen("3 minutes");
  await claim(person, person.session);
  await seen("1 minute");
  await second.rows("select claim_device($1)", device);

  await person.rows("select revoke_device($1)", device);
  await expect(claim(person, person.session)).rejects.toThrow(NOT_ITS_PLACE);
  const later = await again({ age: -1 });
  await claim(later, second.session);
  expect(await later.rows("select is_default, revoked_at from devices")).toEqual([
    { is_default: true, revoked_at: null },
  ]);
});

test("What is saved once more, since its answer got lost, stays as it is", async () => {
  const user = await signUp(database);
  const person = await signIn(database, { user });
  const steps = [
    { table: "tasks", add: { title: "Sail", created_at: "", updated_at: "" } },
    { table: "subtasks", add: { title: "Rope" }, of: { task_id: 0 } },
  ];
  const save = (id: string) => person.value("select save_together($1, $2)", id, JSON.stringify(steps));
  const id = crypto.randomUUID();
  expect(await save(id)).toEqual(await save(id));
  expect(await person.value("select count(*) from subtasks")).toBe(1);
  expect(await person.value("select count(*) from tasks")).toBe(1);

  // What a save finds is settled once it begins: another plan may be on its way into the account.
  const turn = () => lookUp(database, "select xmax::text from user_state where user_id = $1", user);
  const before = await turn();
  await person.rows("select save_together(gen_random_uuid(), '[]')");
  expect(await turn(), "whose turn it is").not.toBe(before);
});

test("Nobody learns which dependencies others have", async () => {
  const { task_id } = await fillAccount(await (await withAuthenticator()).again({ codeAge: 1 }));
  const stranger = await signIn(database, { user: await signUp(database) });
  const own = async () => (await stranger.insert("tasks", { title: "", created_at: "", updated_at: "" })).id;
  await stranger.insert("edges", { from_task_id: await own(), to_task_id: await own() });
  const guesses = [
    "insert into edges (from_task_id, to_task_id) values ($1, $2) on conflict do nothing",
    "update edges set from_task_id = $1, to_task_id = $2",
  ];
  for (const guess of guesses) {
    for (const other of [1, 2]) {
      const pair = [task_id, Number(task_id) + other];
      await expect(stranger.rows(guess, ...pair), guess).rejects.toThrow("just been deleted");
    }
  }
});

test("An agent stays connected until a person ends it, also when somebody enters a code", async () => {
  const { user, factor, person } = await withAuthenticator();
  const { agent, client, login } = await connect(person, user);
  const approved = await person.value("select approve_agent_login($1)", client);
  expect(approved).toEqual({ login, redirect_uri: "http://localhost:9/back" });
  await expect(agent.rows("select approve_agent_login($1)", client)).rejects.toThrow("two-factor code first");
  await expect(person.rows("select approve_agent_login('other')")).rejects.toThrow("expired");

  const unfinished = await signIn(database, { user });
  await database.transaction(async (tx) => {
    await tx.query("update auth.sessions set aal = 'aal2', factor_id = $2 where id = $1", [
      person.session,
      factor,
    ]);
    await tx.query("delete from auth.sessions where user_id = $1 and aal = 'aal1'", [user]);
  });
  expect(await lookUp(database, "select count(*) from auth.sessions where id = $1", unfinished.session)).toBe(
    0,
  );
  expect(await agent.value("select count(*) from areas")).toBe(5);

  const neverTaken = await askForLogin(database);
  await person.rows("select approve_agent_login($1)", neverTaken);
  const connected = () =>
    person.rows("select client_name, claimed_at is not null as claimed from connected_agents()");
  expect(await connected()).toEqual([
    { client_name: "Claude", claimed: true },
    { client_name: "Claude", claimed: false },
  ]);
  await database.exec("update agent_logins set approved_at = approved_at - interval '11 minutes'");
  expect(await connected()).toEqual([{ client_name: "Claude", claimed: true }]);
  await expect(signIn(database, { user, client: neverTaken })).rejects.toThrow("Nobody allowed this agent.");

  await person.rows("select revoke_agent_login($1)", login);
  expect(await agent.rows("select id from areas")).toEqual([]);
  await expect(person.rows("select revoke_agent_login($1)", login)).rejects.toThrow("already disconnected");
});

test("An agent never becomes its person", async () => {
  const user = await signUp(database);
  const person = await signIn(database, { user });
  const { agent } = await connect(person, user);
  const code = "update auth.sessions set aal = 'aal2' where id = $1";
  await expect(database.query(code, [agent.session])).rejects.toThrow("Agents enter no codes.");

  /** Sets the first password, which ends all sign-ins but the one that did it: an ID token has none. */
  const setPassword = (by: string | null) =>
    database.transaction(async (tx) => {
      await tx.query("update auth.users set encrypted_password = 'a' where id = $1", [user]);
      await tx.query("delete from auth.sessions where user_id = $1 and id is distinct from $2", [user, by]);
      await tx.query("set constraints all immediate");
      await tx.rollback();
    });
  await setPassword(person.session);
  for (const by of [agent.session, null]) {
    await expect(setPassword(by)).rejects.toThrow("Agents set no password.");
  }
  await database.query(
    "update agent_logins set claimed_at = claimed_at - interval '3 hours' where user_id = $1",
    [user],
  );
  await setPassword(null);
  await expect(setPassword(agent.session)).rejects.toThrow("Agents set no password.");

  await database.query("update auth.users set email = 'ada@example.com' where id = $1", [user]);
  const addGoogle = (data: object) =>
    database.query(
      "insert into auth.identities (user_id, provider, identity_data) values ($1, 'google', $2)",
      [user, data],
    );
  for (const data of [{ email: "eve@example.com" }, {}]) {
    await expect(addGoogle(data)).rejects.toThrow("another e-mail address");
  }
  await addGoogle({ email: "Ada@example.com" });
});

test("Nobody makes tokens and cookies too long for a request, and a full profile keeps nobody from signing in", async () => {
  const user = await signUp(database);
  const google = { name: "Ada", picture: "p".repeat(200) };
  await database.query(
    "insert into auth.identities (user_id, provider, identity_data) values ($1, 'google', $2)",
    [user, google],
  );
  const keep = (profile: object, of = user) =>
    database.query("update auth.users set raw_user_meta_data = $2 where id = $1", [of, profile]);
  const name = (text: string) =>
    database.query(
      "insert into auth.mfa_factors (user_id, factor_type, friendly_name) values ($1, 'totp', $2)",
      [user, text],
    );

  const full = { a: "a".repeat(1700) };
  await keep(full);
  await keep({ ...full, ...google });
  for (const letter of ["a", "<", "\u2028", "\u0001"]) {
    const length = letter === "a" ? 2000 : 334;
    await expect(keep({ a: letter.repeat(length) }), letter).rejects.toThrow("too long");
    await expect(name(letter.repeat(letter === "a" ? 101 : 17)), letter).rejects.toThrow("too long");
  }
  await name("a".repeat(100));
  await expect(keep({ picture: "p".repeat(2000) }), "where Google's own will be").rejects.toThrow("too long");

  const begin = (provider: string, profile: object) =>
    lookUp<string>(
      database,
      "insert into auth.users (raw_app_meta_data, raw_user_meta_data) values ($1, $2) returning id",
      { provider },
      profile,
    );
  const long = { picture: "p".repeat(2200) };
  await expect(begin("email", long)).rejects.toThrow("too long");
  const byGoogle = await begin("google", long);
  await expect(keep({ ...long, a: "" }, byGoogle)).rejects.toThrow("too long");
  await keep({ picture: "" }, byGoogle);
});

test("An agent signs in again by the request that was allowed alone, which ends its earlier sign-in", async () => {
  const user = await signUp(database);
  const person = await signIn(database, { user });
  const { agent, client } = await connect(person, user);
  const other = await connect(person, user);
  await database.query(
    `insert into auth.oauth_authorizations (authorization_id, client_id, redirect_uri, scope)
    values ('second', $1, 'http://localhost:9/back', 'openid')`,
    [client],
  );
  await person.rows("select approve_agent_login('second')");
  const byAnother = database.transaction(async (tx) => {
    await tx.query("select from auth.oauth_authorizations where authorization_id = $1 for update", [client]);
    await tx.query("insert into auth.sessions (user_id, oauth_client_id) values ($1, $2)", [user, client]);
  });
  await expect(byAnother).rejects.toThrow("Nobody allowed this agent.");
  const again = await signIn(database, { user, client });
  expect(await agent.rows("select id from areas")).toEqual([]);
  for (const connected of [again, other.agent]) {
    expect(await connected.value("select count(*) from areas")).toBe(5);
  }
  expect(await person.rows("select client_name from connected_agents()")).toHaveLength(2);
});
