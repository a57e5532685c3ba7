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

/** Somebody who may control computers, signed in at one for longer than a code counts as new. */
async function withAuthenticator() {
  const user = await signUp(database);
  const factor = await addAuthenticator(database, user);
  const again = (sign: { codeAge?: number; factor?: string | null } = {}) =>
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

/** The tables in which somebody finds rows. */
async function readable(asker: Asker) {
  const found: string[] = [];
  for (const name of await tables()) {
    const count = await asker.value<number>(`select count(*) from ${name}`).catch((error: Error) => {
      expect(error.message).toBe("permission denied for table agent_logins");
    });
    if (count) found.push(name);
  }
  return found;
}

test("Only who finished signing in to an account reads its rows, an agent no keys and copies", async () => {
  const { user, person, again } = await withAuthenticator();
  const fresh = await again({ codeAge: 1 });
  await fillAccount(fresh);
  const { agent, login } = await connect(person, user);
  for (const name of await tables()) {
    expect(
      await lookUp(database, `select count(*) from ${name} where user_id = $1`, user),
      name,
    ).toBeGreaterThan(0);
  }

  const all = (await tables()).filter((name) => name !== "agent_logins");
  expect(await readable(person)).toEqual(all);
  const forPersons = ["account_copies", "key_counters", "push_keys", "push_subscriptions"];
  expect(await readable(agent)).toEqual(all.filter((name) => !forPersons.includes(name)));
  await expect(person.rows("select data from account_copies")).rejects.toThrow("permission denied");

  const stranger = await signIn(database, { user: await signUp(database) });
  expect(await readable(stranger)).toEqual(["areas"]);
  expect(await stranger.value("select count(*) from areas")).toBe(5);
  const withoutCode = await again({ factor: null });
  const uninvited = await signIn(database, { user, client: await askForLogin(database) });
  await person.rows("select revoke_agent_login($1)", login);
  const ended = await again();
  await database.query("delete from auth.sessions where id = $1", [ended.session]);
  const past = await again();
  await database.query("update auth.sessions set not_after = now() where id = $1", [past.session]);
  for (const [name, asker] of Object.entries({ withoutCode, uninvited, agent, ended, past })) {
    expect(await readable(asker), name).toEqual([]);
  }
  await database.transaction(async (tx) => {
    await tx.query("set local role anon");
    await expect(tx.query("select from areas")).rejects.toThrow("permission denied");
  });
});
