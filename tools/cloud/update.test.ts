import { PGlite } from "@electric-sql/pglite";
import { afterAll, beforeAll, expect, test } from "vitest";
import { addAuthenticator, askForLogin, fillAccount, lookUp, signIn, signUp } from "./account.testing.ts";
import { migrate, schema } from "./database.ts";

let database: PGlite;
let later: Awaited<ReturnType<typeof schema>>["later"];
beforeAll(async () => {
  database = await PGlite.create();
  const { first, ...since } = await schema();
  later = since.later;
  await migrate(database, { ...first, migrations: [] });
  // As in projects that open whatever is new to everybody.
  await database.exec(`
    alter default privileges for role developer grant all on tables to anon, authenticated;
    alter default privileges for role developer grant all on functions to anon, authenticated;
  `);
  await migrate(database, { ...first, service: "" });
});
afterAll(() => database.close());

test("An account of the first version goes on in a later one, also for a planner of the first", async () => {
  const user = await signUp(database);
  const factor = await addAuthenticator(database, user);
  const newer = await addAuthenticator(database, user, { age: 60 });
  const person = await signIn(database, { user, factor, age: 600, codeAge: 1 });
  const { device_id, task_id } = await fillAccount(person);
  const rows = async () => {
    const found: Record<string, unknown> = {};
    for (const name of ["tasks", "subtasks", "edges", "reports", "devices", "account_copies"]) {
      found[name] = await lookUp(database, `select count(*) from ${name}`);
    }
    return found;
  };
  const before = await rows();
  await database.query("update auth.sessions set factor_id = $2 where id = $1", [person.session, newer]);
  expect(await person.value("select can_control_computers()")).toBe(false);

  const client = await askForLogin(database);
  await person.rows("select approve_agent_login($1)", client);
  const agent = await signIn(database, { user, client });
  const uninvited = await signIn(database, { user, client: await askForLogin(database) });
  const other = await askForLogin(database);
  await person.rows("select approve_agent_login($1)", other);
  const raised = await signIn(database, { user, client: other });
  await database.query("update auth.sessions set aal = 'aal2' where id = $1", [raised.session]);

  for (let times = 0; times < 2; times++) await migrate(database, later);
  expect(await rows()).toEqual(before);
  expect(await agent.value("select count(*) from areas")).toBe(5);
  for (const { session } of [uninvited, raised]) {
    expect(await lookUp(database, "select id from auth.sessions where id = $1", session)).toBeUndefined();
  }
  expect(await person.value("select can_control_computers()")).toBe(true);
  await person.rows("select claim_device($1)", device_id);
  await person.rows("select restore_account_copy(id) from account_copies");
  await person.rows("update tasks set title = 'Sail' where id = $1", task_id);
  await person.insert("subtasks", { task_id, title: "Rope" });
  expect(await rows()).toMatchObject({ tasks: 2, subtasks: 2 });
});

test("What a later file brings is open to the account's members alone, and told to open pages", async () => {
  const brings = `
    alter table tasks add column if not exists mood text;
    create table if not exists habits (user_id uuid not null default auth.uid(), id uuid default gen_random_uuid(), name text);
    insert into private.open_tables values ('habits') on conflict do nothing;
    create table if not exists notes (user_id uuid not null default auth.uid(), text text);
    create or replace function peek() returns bigint language sql security definer as 'select count(*) from tasks';
    call private.give_out();`;
  await migrate(database, { ...later, migrations: [...later.migrations, brings, brings] });
  const [person, stranger] = [
    await signIn(database, { user: await signUp(database) }),
    await signIn(database, { user: await signUp(database) }),
  ];
  const version = () => person.value<number>("select version from user_state");
  await person.insert("tasks", { title: "Sail", mood: "calm", created_at: "", updated_at: "" });
  const before = await version();
  await person.insert("habits", { name: "Tea" });
  expect(await version()).toBe(before + 1);
  expect(await stranger.rows("select name from habits")).toEqual([]);
  await expect(person.insert("habits", { user_id: stranger.session })).rejects.toThrow("permission denied");
  for (const shut of ["select from notes", "select peek()"]) {
    await expect(person.rows(shut), shut).rejects.toThrow("permission denied");
  }
});
