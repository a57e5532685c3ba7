/*
 * Talks to a running cloud through the real Supabase client, so that what counts is how the client
 * understands the answers. One server and one database serve all tests; each test signs in with
 * its own addresses, which keeps the rows apart. Some small functions are added to the schema to
 * cover the kinds of result a procedure can have.
 */
import { createClient } from "@supabase/supabase-js";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openDatabase } from "../database.ts";
import { type Cloud, startCloud } from "../server.ts";

let cloud: Cloud;
beforeAll(async () => {
  const database = await openDatabase();
  // They must exist before the cloud starts, because `rowInterface` reads the schema once and
  // knows no function made afterwards. Among them are a single number, rows, JSON, an error and no
  // result.
  await database.exec(`
    create function public.sum_of(a int, b int) returns int language sql as 'select a + b';
    create function public.days(until date) returns table (day date, free bool) language sql as
      $$ select generate_series('2026-03-05'::date, until, '1 day')::date, true $$;
    create function public.told(news jsonb) returns jsonb language sql as $$ select news -> 'of' $$;
    create function public.refuse() returns void language plpgsql as $$ begin raise 'Not today.'; end $$;
    create function public.nothing() returns void language sql as '';
  `);
  cloud = await startCloud({ database });
});
afterAll(() => cloud.stop());

/**
 * The client asks the callback for its token, so its requests carry this account's rights. The id
 * is for tests that name the owner themselves.
 */
async function account(email: string) {
  const { id, session } = await cloud.signIn({ email });
  const rows = createClient(cloud.url, cloud.key, { accessToken: async () => session.access_token });
  return { id, rows };
}

/**
 * The title is the key as well, so two tasks of one account with the same title conflict.
 */
const task = (title: string, more = {}) => ({
  key: title,
  title,
  created_at: "2026-03-05T07:30:00",
  updated_at: "2026-03-05T07:30:00",
  ...more,
});

test("rows are filtered, sorted and counted, with those that belong to them", async () => {
  const { rows } = await account("reader@example.com");
  // With `defaultToNull: false` a column that just some of the rows have gets its default in the
  // others. That is why the labels are `[]` and not null.
  const made = await rows
    .from("tasks")
    .insert(
      [
        task("Buy milk, bread"),
        task('Say "hello" (twice)', { due_date: "2026-03-05T17:00", labels: ["a"] }),
        task("Sleep", { due_date: "2026-03-04" }),
      ],
      { defaultToNull: false },
    )
    .select("id, labels");
  const [milk, hello, sleep] = made.data!.map(({ id }) => id);
  expect(made.data!.map(({ labels }) => labels)).toEqual([[], ["a"], []]);
  await rows.from("subtasks").insert([
    { task_id: hello, title: "Once" },
    { task_id: hello, title: "Twice" },
  ]);

  // A function, because filters and order are added to the query itself. Each check needs a fresh
  // one.
  const tasks = () => rows.from("tasks").select("title, subtasks(title)");
  const titles = async (query: PromiseLike<{ data: { title: string }[] | null }>) =>
    (await query).data?.map(({ title }) => title);
  expect((await tasks().eq("id", hello).single()).data).toEqual({
    title: 'Say "hello" (twice)',
    subtasks: [{ title: "Once" }, { title: "Twice" }],
  });
  // Descending with nulls first: milk has no date, hello is due on the 5th and sleep on the 4th.
  const byDay = tasks().order("due_date", { ascending: false, nullsFirst: true }).order("id");
  expect(await titles(byDay)).toEqual(["Buy milk, bread", 'Say "hello" (twice)', "Sleep"]);
  // The comma inside the first title must not split it into two values.
  expect(await titles(tasks().in("title", ["Buy milk, bread", "Sleep"]).neq("id", sleep))).toEqual([
    "Buy milk, bread",
  ]);
  // An empty list is a valid question that no row answers, although `in ()` would be an error in
  // SQL.
  expect(await titles(tasks().in("id", []))).toEqual([]);
  expect(await titles(tasks().is("due_date", null))).toEqual(["Buy milk, bread"]);
  // 17:00 on the 5th comes after the bare date. Milk drops out because a comparison with null is
  // never true.
  expect(await titles(tasks().gte("due_date", "2026-03-05").order("id").range(0, 9))).toEqual([
    'Say "hello" (twice)',
  ]);
  // Both ends of a range are included and counting starts at 0, so 1 to 1 is the second row alone.
  expect(await titles(tasks().order("id").range(1, 1))).toEqual(['Say "hello" (twice)']);
  // `head` asks for no rows, so the number has to come from the `Content-Range` header: three
  // tasks less milk are 2.
  const { count, data } = await rows
    .from("tasks")
    .select("*", { count: "exact", head: true })
    .neq("id", milk);
  expect([count, data]).toEqual([2, null]);

  const session = { id: "0123456789abcdef", task_id: milk, agent: "codex", status: "done", started_at: "" };
  await rows.from("sessions").insert(session);
  const report = { session_id: session.id, task_id: milk, outcome: "done", summary: "", created_at: "" };
  // A report refers to one session, so an object comes back under the alias `session`. Subtasks
  // refer to their task instead, which made them a list above.
  const answer = await rows
    .from("reports")
    .insert(report)
    .select("outcome, session:sessions(agent)")
    .single();
  expect(answer.data).toEqual({ outcome: "done", session: { agent: "codex" } });
});

test("a request answers at most 1000 rows", async () => {
  const { rows } = await account("busy@example.com");
  // One more than the limit, so that a single row is left over for the second page.
  const many = Array.from({ length: 1001 }, (_, at) => task(`Task ${at}`));
  // The limit is on rows in the answer. An insert that asks for none back may write more.
  expect((await rows.from("tasks").insert(many)).status).toBe(201);
  expect((await rows.from("tasks").select("id")).data).toHaveLength(1000);
  // Rows 1000 to 1999 are asked for and only the last, at 1000, exists.
  expect((await rows.from("tasks").select("id").order("id").range(1000, 1999)).data).toHaveLength(1);
});

test("rows are changed, replaced and deleted", async () => {
  const { rows } = await account("writer@example.com");
  const settings: { key: string; value: unknown }[] = [
    { key: "workStart", value: "09:00" },
    { key: "workDays", value: [1, 2] },
  ];
  // Just `workStart` is there beforehand, so the upsert below has to replace one row and add the
  // other.
  await rows.from("settings").insert(settings[0]!);
  const instead = await rows
    .from("settings")
    .upsert(
      settings.map((row) => ({ ...row, value: [3] })),
      { onConflict: "user_id,key" },
    )
    .select("value");
  expect(instead.data).toEqual([{ value: [3] }, { value: [3] }]);
  // Both keys exist by now. Ignored rows are neither changed nor returned, hence the empty list.
  const ignored = await rows
    .from("settings")
    .upsert(settings, { onConflict: "user_id,key", ignoreDuplicates: true })
    .select();
  expect(ignored.data).toEqual([]);
  // Null in the JSON arrives as SQL's null, not as a JSON value, and violates the column's
  // not-null rule.
  const changed = await rows.from("settings").update({ value: null }).eq("key", "workDays");
  expect(changed.error).toMatchObject({ code: "23502" });
  // A filter that matches nothing is no error: the answer is an empty list.
  expect((await rows.from("settings").update({ value: "10:00" }).eq("key", "workEnd").select()).data).toEqual(
    [],
  );
  expect((await rows.from("settings").delete().eq("key", "workDays").select("key")).data).toEqual([
    { key: "workDays" },
  ]);
  expect((await rows.from("settings").insert([]).select()).data).toEqual([]);
});

test("procedures answer a value, an object, rows or nothing", async () => {
  const { rows } = await account("caller@example.com");
  // Arguments are matched by name, so their order in the object doesn't matter.
  expect((await rows.rpc("sum_of", { b: 2, a: 1 })).data).toBe(3);
  expect((await rows.rpc("told", { news: { of: { home: null } } })).data).toEqual({ home: null });
  expect((await rows.rpc("days", { until: "2026-03-06" })).data).toEqual([
    { day: "2026-03-05", free: true },
    { day: "2026-03-06", free: true },
  ]);
  expect(await rows.rpc("nothing")).toMatchObject({ status: 204, data: null, error: null });
  // P0001 is what Postgres gives a `raise` without a code of its own.
  expect(await rows.rpc("refuse")).toMatchObject({
    status: 400,
    error: { code: "P0001", message: "Not today." },
  });
  // The function exists but has no argument `c`. A procedure is only found if the names fit, so
  // this is a 404 and not an error from Postgres.
  expect(await rows.rpc("sum_of", { a: 1, c: 2 })).toMatchObject({
    status: 404,
    error: { code: "PGRST202" },
  });
});

test("what can't be done is refused as a project refuses it", async () => {
  const [ada, bob] = [await account("ada@example.com"), await account("bob@example.com")];
  const { data } = await ada.rows.from("tasks").insert(task("Hers")).select("id").single();
  const { session } = await cloud.signIn({ expired: true });
  const late = createClient(cloud.url, cloud.key, { accessToken: async () => session.access_token });
  const nobody = createClient(cloud.url, cloud.key, { auth: { persistSession: false } });
  const stranger = createClient(cloud.url, "sb_publishable_other", { auth: { persistSession: false } });

  // Row-level security hides rows instead of refusing: Bob gets an empty list and no error.
  expect((await bob.rows.from("tasks").select()).data).toEqual([]);
  // Each entry is a request with its expected status and code. 42501 occurs twice: 403 for Bob,
  // who is signed in, and 401 for a client without a session. The texts with SQL in them must fail
  // as a value, a column list or an order, without being run.
  const cases = [
    [bob.rows.from("subtasks").insert({ task_id: data!.id, title: "His" }), 409, "23503"],
    [ada.rows.from("tasks").insert([task("Twice"), task("Twice")]), 409, "23505"],
    [bob.rows.from("tasks").insert({ ...task("For her"), user_id: ada.id }), 403, "42501"],
    [ada.rows.from("tasks").select().eq("title", "Nobody's").single(), 406, "PGRST116"],
    [ada.rows.from("tasks").delete(), 400, "21000"],
    [ada.rows.from("tasks").select().eq("id", "1 or true"), 400, "22P02"],
    [ada.rows.from("tasks").select('id"; drop table tasks'), 400, "PGRST100"],
    [ada.rows.from("tasks").select("id").order("id; drop table tasks"), 400, "PGRST204"],
    [late.from("tasks").select(), 401, "PGRST301"],
    [nobody.from("tasks").select(), 401, "42501"],
    [stranger.from("tasks").select(), 401, "no_api_key"],
  ] as const;
  // The client sends a request only when it is awaited, so the cases run one after another.
  for (const [request, status, code] of cases)
    expect(await request).toMatchObject({ status, error: { code } });
});
