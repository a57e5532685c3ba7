/*
 * Checks the rules that the database itself keeps for an account: task keys, the version,
 * cascades, copies, arrivals and deletion. Statements go straight to Postgres, mostly through
 * `person`, who sees just the rows of their own account; `lookUp` counts where that view isn't
 * enough. One database serves the whole run, while a new user before each test keeps counters,
 * copies and rows apart. A change to the schema itself would therefore reach the tests after it.
 */
import { randomUUID } from "node:crypto";
import type { PGlite } from "@electric-sql/pglite";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { type Asker, addAuthenticator, fillAccount, lookUp, signIn, signUp } from "./account.testing.ts";
import { openDatabase } from "./database.ts";

let database: PGlite;
let user: string;
let person: Asker;
beforeAll(async () => {
  database = await openDatabase();
});
// The user is new each time, so a test may expect INB-1 as its first key and count rows without
// naming the user.
beforeEach(async () => {
  user = await signUp(database);
  const factor = await addAuthenticator(database, user);
  person = await signIn(database, { user, factor, age: 10 });
});
afterAll(() => database.close());

/**
 * It has no key, so the database has to give one. `addTask` returns that key, and whatever is in
 * `more` takes precedence.
 */
const TASK = { title: "Tea", created_at: "2026-03-05T07:30:00", updated_at: "2026-03-05T07:30:00" };
const addTask = async (more = {}) => (await person.insert("tasks", { ...TASK, ...more })).key;
/**
 * A new account already has areas such as DEV, so this finds one without `fillAccount`.
 */
const areaId = (key: string) => person.value("select id from areas where key = $1", key);
const version = () => person.value<number>("select version from user_state");

test("A task's key counts on from the largest number ever used with its area's, given ones included", async () => {
  const area_id = await areaId("DEV");
  expect(await addTask()).toBe("INB-1");
  expect(await addTask({ area_id })).toBe("DEV-1");
  // These four rows have a DEV key but no area. The count must therefore follow the key's text,
  // not the area that a row is in.
  await person.rows(
    `insert into tasks (key, title, created_at, updated_at)
    select 'DEV-' || number, 'Given', 'a', 'a' from generate_series(9, 12) number`,
  );
  // With DEV-12 gone the largest left is DEV-11, but a number once used isn't given again: the
  // next is 13, not 12.
  await person.rows("delete from tasks where key = 'DEV-12'");
  expect(await addTask({ area_id })).toBe("DEV-13");
  await expect(addTask({ key: "DEV-13" })).rejects.toMatchObject({ code: "23505" });

  // As when the account starts over while something else adds a task.
  await person.rows("delete from key_counters");
  // Without a counter the keys that exist have to be consulted. DEV-13 is the largest, so 14
  // follows; starting at 1 would collide later on.
  expect(await addTask({ area_id })).toBe("DEV-14");
});

test("The version rises once for each request that changed something, and not for a computer's signs of life", async () => {
  await addTask();
  await addTask();
  // The updates of `devices` below need a row to change, or they would leave the version alone for
  // the wrong reason.
  await person.rows("select register_device('Desk', 'windows')");
  // Gives the difference and not the version itself, since the steps before have already raised
  // it.
  const raisedBy = async (statement: string) => {
    const before = await version();
    await person.rows(statement);
    return (await version()) - before;
  };
  // Two tasks change in one statement, and the version still rises by 1: it counts statements
  // here, not rows.
  expect(await raisedBy("update tasks set title = 'Cup'")).toBe(1);
  // No task has the number 0, so the statement succeeds without changing a row, and that doesn't
  // count.
  expect(await raisedBy("update tasks set title = 'Cup' where id = 0")).toBe(0);
  expect(await raisedBy("update devices set last_seen_at = now(), note_displays = '{}'")).toBe(0);
  // The same sign of life together with a real setting does count. What matters is whether a
  // column other than the ignored ones changed.
  expect(await raisedBy("update devices set last_seen_at = now(), remote_start = 'off'")).toBe(1);
  expect(await raisedBy("delete from areas")).toBe(1);
});

test("What belongs to a record goes with it, and what only names it stays", async () => {
  const { area_id, task_id, project_id } = await fillAccount(person);
  const stranger = await signIn(database, { user: await signUp(database) });
  // Someone else's task is treated like one that doesn't exist: the reference fails with 23503, a
  // foreign key violation.
  await expect(stranger.insert("subtasks", { task_id, title: "Mine" })).rejects.toMatchObject({
    code: "23503",
  });
  await expect(person.insert("areas", { name: "Works", key: "WRK", color: "#000000" })).rejects.toMatchObject(
    {
      code: "23505",
    },
  );

  // This project lies in another area and merely follows the first, so it has to outlive it and
  // lose just the reference.
  const later = await person.insert("projects", {
    area_id: await areaId("DEV"),
    name: "Next",
    after_project_id: project_id,
  });
  // The area takes its own project along. Both tasks, the later project and the event stay, with
  // null where they named something that is gone.
  await person.rows("delete from areas where id = $1", area_id);
  expect(await person.rows("select area_id, project_id, related_project_id from tasks")).toEqual(
    Array(2).fill({ area_id: null, project_id: null, related_project_id: null }),
  );
  expect(await person.rows("select id, after_project_id from projects")).toEqual([
    { id: later.id, after_project_id: null },
  ]);
  expect(await person.rows("select area_id from events")).toEqual([{ area_id: null }]);

  await person.rows("delete from tasks where id = $1", task_id);
  for (const table of [
    "subtasks",
    "edges",
    "sessions",
    "session_events",
    "session_asks",
    "reports",
    "attachments",
  ]) {
    // The table's name is passed as the message, so that a failure tells which of them kept a row.
    expect(await person.value(`select count(*) from ${table}`), table).toBe(0);
  }
});

test("A copy brings the plan back as it was, also the oldest of the ten that stay", async () => {
  await fillAccount(person);
  const tables = ["areas", "projects", "events", "tasks", "subtasks", "edges", "sessions", "session_events"];
  tables.push("session_asks", "reports", "attachments");
  // Sorted by id, since Postgres promises no order without it and the two plans are compared row
  // by row. `Promise.all` keeps the order of `tables`, so `at` finds the right name.
  const plan = async () => {
    const rows = tables.map((name) => person.rows(`select * from ${name} order by id`));
    return Object.fromEntries((await Promise.all(rows)).map((found, at) => [tables[at], found]));
  };
  const before = await plan();
  // Starting from none makes the number exact: one "first" and nine "empty" are ten, with "first"
  // the oldest.
  await person.rows("delete from account_copies");
  for (const reason of ["first", ...Array(9).fill("empty")])
    await person.rows("select save_account_copy($1)", reason);
  await person.rows("delete from tasks");
  await person.rows("delete from areas");
  // This task isn't in the copy, so restoring has to remove it as well as bring the others back.
  await addTask({ key: "NEW-1" });

  const copy = await person.value("select id from account_copies where reason = 'first'");
  // Restoring saves the present state too. That is the eleventh copy and pushes out "first", the
  // very one being restored, which must still arrive whole.
  await person.rows("select restore_account_copy($1)", copy);
  expect(await plan()).toEqual(before);
  const copies = await person.rows(
    "select reason, areas, projects, tasks, events from account_copies order by created_at",
  );
  expect(copies).toHaveLength(10);
  expect(copies[0]).toEqual({ reason: "empty", areas: 5, projects: 1, tasks: 2, events: 1 });
  // The newest copy shows the plan just before it was restored: NEW-1 as its one task, no areas or
  // projects, and the event that nobody deleted.
  expect(copies[9]).toEqual({ reason: "restore", areas: 0, projects: 0, tasks: 1, events: 1 });
  // Numbers go on after those of the restored tasks instead of starting at 1.
  expect(await addTask({ area_id: await areaId("WRK") })).toBe("WRK-2");
  await expect(person.rows("select restore_account_copy($1)", copy)).rejects.toThrow(
    "That copy isn't there any more.",
  );
});

test("A plan arrives whole or not at all, with nothing that its person may not write", async () => {
  const other = await signIn(database, { user: await signUp(database) });
  // Asks for the number of one task under this arrival's id and returns it. Records must use
  // numbers that were handed out like this to their own account.
  const begin = async (asker: Asker, arrival: string) => {
    const numbers = await asker.value<Record<string, number[]>>(
      "select begin_arrival($1, '{\"tasks\": 1}')",
      arrival,
    );
    return numbers.tasks![0]!;
  };
  // Each call adds one row to `arrivals`. The plan's own tables stay as they are until `take_in`
  // runs.
  const send = (arrival: string, table: string, ...records: object[]) =>
    person.rows(
      "insert into arrivals (id, plan_table, records) values ($1, $2, $3)",
      arrival,
      table,
      records,
    );
  const takeIn = (arrival: string) => person.rows("select take_in($1, 'empty', true)", arrival);
  const [first, second] = [randomUUID(), randomUUID()];
  const task = { ...TASK, key: "" };

  await begin(person, first);
  // Both accounts use the same arrival id, but the number was given to the other one, so taking it
  // in fails.
  await send(first, "tasks", { ...task, id: await begin(other, first) });
  await expect(takeIn(first)).rejects.toThrow("These numbers belong to others.");
  await expect(send(first, "numbers", {})).rejects.toThrow("row-level security");
  // The failed attempt left no trace: the five areas of a new account are still there, and no copy
  // was saved.
  expect(await person.value("select count(*) from areas")).toBe(5);
  expect(await person.rows("select id from account_copies")).toEqual([]);

  // Beginning a second arrival ends the first, which can't be taken in from here on.
  const id = await begin(person, second);
  await expect(takeIn(first)).rejects.toThrow("Another plan was on its way into your account");
  // The foreign `user_id` must have no effect: further down the person finds the task among their
  // own.
  const sent = { ...task, id, user_id: randomUUID() };
  // As when the first answer got lost.
  for (let time = 1; time <= 2; time++) await send(second, "tasks", sent);
  await send(second, "sessions", { id: "a", task_id: id, agent: "claude", status: "done", started_at: "" });
  await send(second, "session_asks", { session_id: "a", kind: "permission", text: "", status: "answered" });
  await takeIn(second);
  // Sent twice, it is there once. Its empty key has become INB-1, so the failed attempt hasn't
  // used up a number either.
  expect(await person.rows("select id, key from tasks")).toEqual([{ id, key: "INB-1" }]);
  // The session arrives but the question that was sent with it doesn't.
  expect(await person.rows("select id from session_asks")).toEqual([]);
  expect(await person.value("select count(*) from sessions")).toBe(1);
  expect(await lookUp(database, "select count(*) from arrivals where user_id = $1", user)).toBe(0);

  await begin(person, first);
  await expect(takeIn(first)).rejects.toThrow("Your account already has projects or tasks.");
});

test("A copy from before a column was added can be put back", async () => {
  await addTask();
  await person.rows("select save_account_copy('empty')");
  // Run on the database directly, since changing a table isn't among a person's rights. The copy
  // knows nothing of `mood`, so the default has to fill it.
  await database.exec("alter table tasks add column mood text not null default 'fine'");
  await person.rows("select restore_account_copy((select id from account_copies))");
  expect(await person.rows("select mood from tasks")).toEqual([{ mood: "fine" }]);
  // The tests that follow use the same database and expect the table without this column.
  await database.exec("alter table tasks drop column mood");
});

test("An account goes with all its rows, if its person has just signed in or entered a code", async () => {
  await fillAccount(person);
  // Read from the catalog, so a table added later is checked too. Each one needs a `user_id` for
  // the query below.
  const { rows: tables } = await database.query<{ name: string }>(
    "select tablename as name from pg_tables where schemaname = 'public'",
  );
  const old = await signIn(database, { user, factor: "00000000-0000-4000-8000-000000000000", age: 600 });
  await expect(old.rows("select delete_account()")).rejects.toThrow("recent");
  await person.rows("select delete_account()");
  for (const { name } of tables) {
    expect(await lookUp(database, `select count(*) from ${name} where user_id = $1`, user), name).toBe(0);
  }
});

test("A browser's notifications are its last sign-in's, and two dozen notes may wait for a computer", async () => {
  const other = await signIn(database, { user: await signUp(database) });
  const subscription = { endpoint: "https://push.test/same", p256dh: "a", auth: "b" };
  await other.insert("push_subscriptions", subscription);
  // The endpoint moves to whoever registered it last, so the other account no longer has it.
  await person.insert("push_subscriptions", subscription);
  expect(await other.rows("select endpoint from push_subscriptions")).toEqual([]);
  await other.insert("push_subscriptions", { ...subscription, endpoint: "https://push.test/other" });
  // A subscription also ends with the session it was made in.
  await database.query("delete from auth.sessions where id = $1", [other.session]);
  const isLeft = "select count(*)::int from push_subscriptions where endpoint = 'https://push.test/other'";
  expect(await lookUp(database, isLeft)).toBe(0);

  const request = { device_id: user, task_id: 1, task_created_at: "a", display_id: "1" };
  // Equal requests count separately: 24 of them are accepted and the 25th is refused.
  for (let count = 0; count < 24; count++) await person.insert("task_note_requests", request);
  await expect(person.insert("task_note_requests", request)).rejects.toThrow(
    "Too many notes are waiting to be opened. Wait for the desktop app.",
  );
});
