import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setImmediate as turn } from "node:timers/promises";
import { beforeEach, expect, test, vi } from "vitest";
import { accountRows } from "../../account/client.ts";
import { setTaskFolder } from "../../device/bindings.ts";
import { dataDir } from "../../device/data-dir.ts";
import { saveTasks } from "../../plan/repeats.ts";
import { asOneRequest } from "../../process/request.ts";
import { inAccount } from "../both-stores.testing.ts";
import type { SessionPatch } from "../contract.ts";
import { store } from "../facade.ts";
import { Outdated, untilCurrent } from "../outdated.ts";
import { dataCopies, resetData, restoreCopy } from "../whole-plan/plan-in-use.ts";

const account = inAccount();
const { rowRequestsOf: requestsOf } = account;

beforeEach(async () => {
  vi.unstubAllGlobals();
  await account.begin();
});

async function fill(tasks: number): Promise<number[]> {
  const rows = Array.from({ length: tasks }, (_, at) => ({
    ...{ title: `Task ${at}`, created_at: "", updated_at: "" },
    sort_order: at,
  }));
  const made = await accountRows().from("tasks").insert(rows).select("id").throwOnError();
  return made.data.map(({ id }) => id);
}

/** Does something right before a request for rows is sent, and goes on once it is done. */
function before(request: string, work: () => Promise<unknown>) {
  const { fetch } = globalThis;
  let isDone = false;
  vi.stubGlobal("fetch", async (...asked: Parameters<typeof fetch>) => {
    if (!isDone && String(asked[0]).includes(request)) {
      isDone = true;
      await work();
    }
    return fetch(...asked);
  });
}

test("long lists are read in pages, and asked for in pieces", async () => {
  const ids = await fill(1000);
  expect(await requestsOf(() => store.listTasks()), "two pages, and the sub-tasks").toHaveLength(3);
  ids.push(...(await fill(1)));
  expect(await requestsOf(() => store.listTasks())).toHaveLength(2);
  expect((await store.listTasks()).map(({ sortOrder }) => sortOrder).at(-1)).toBe(999);
  expect(await requestsOf(() => store.reportsForTasks(ids.slice(0, 250)))).toHaveLength(3);
  expect(await requestsOf(() => store.listTasks({ areaId: "work" }))).toHaveLength(0);
  const changed = new Map(ids.slice(0, 3).map((id) => [id, { priority: 1 } as const]));
  expect(await requestsOf(() => saveTasks(changed)), "one reads them, one saves them").toHaveLength(2);

  // All that come after it move up by one place.
  before("offset=999", () => store.deleteTask(ids[0]!));
  expect((await store.listTasks()).map(({ id }) => id).sort()).toEqual(ids.slice(1).sort());
});

test("a change goes by what others did right before it was saved", async () => {
  const day = { start: "2026-03-09T10:00", end: "2026-03-09T11:00" };
  const eventId = await store.createEvent({ title: "Swim", recurrence: "weekly", ...day });
  before("save_together", () => store.setEventDone(eventId, "2026-03-16", true));
  await untilCurrent(() => store.setEventDone(eventId, "2026-03-09", true));
  expect((await store.getEvent(eventId))?.doneOn).toEqual(["2026-03-09", "2026-03-16"]);
  // An agent can write there what is no day.
  await account.cloud.database.exec("update events set done_on = '[12345678901234567890]'");
  await store.setEventDone(eventId, "2026-03-09", true);
  expect((await store.getEvent(eventId))?.doneOn).toEqual(["2026-03-09"]);

  const area = await store.createArea({ name: "Garden", color: "#123456" });
  const project = await store.createProject({ name: "Pond", areaId: area.id });
  const { id, subtasks } = await store.createTask({ title: "Sail", subtasks: ["Rope"] });
  before("save_together", () => resetData("empty"));
  await expect(saveTasks(new Map([[id, { title: "Swim" }]]))).rejects.toThrow("Task not found");
  const edits = {
    subtask: () => store.setSubtaskDone(subtasks[0]!.id, true),
    activity: () => store.updateEvent(eventId, { title: "Sail" }),
    project: () => store.updateProject(project.id, { name: "Lake" }),
    area: () => store.updateArea(area.id, { color: "#654321" }),
  };
  for (const [what, edit] of Object.entries(edits)) await expect(edit(), what).rejects.toThrow(Outdated);
});

test("what is written or deleted while a copy is put back holds in that one, too", async () => {
  const area = await store.createArea({ name: "Garden", color: "#123456" });
  const project = await store.createProject({ name: "Pond", areaId: area.id });
  const eventId = await store.createEvent({
    title: "Swim",
    start: "2026-03-09T10:00",
    end: "2026-03-09T11:00",
  });
  const [first, second] = await fill(2);
  const edge = await store.createEdge(first!, second!);
  const { id: sessionId } = await store.createSession({ taskId: second!, agent: "claude" });
  const reportId = await store.createReport({ sessionId, taskId: second!, summary: "Dug" });
  const writes = {
    "wanted changes": () => store.setReportChanges(reportId, "Deeper", "2026-03-09T10:00:00"),
    "area's repository": () => store.setAreaRepo(area.id, "example.com/ann/garden"),
    "project's repository": () => store.setProjectRepo(project.id, "example.com/ann/pond"),
    report: () => store.deleteReport(reportId),
    edge: () => store.deleteEdge(edge!.id),
    task: () => store.deleteTask(first!),
    activity: () => store.deleteEvent(eventId),
    project: () => store.deleteProject(project.id),
    area: () => store.deleteArea(area.id),
  };
  // A plain one settles what it sees before it waits.
  for (const [what, write] of Object.entries(writes)) {
    expect((await requestsOf(write)).at(-1)?.line, what).toContain("save_together");
  }
});

test("a list is read again once what it shows has changed, whoever did it, and by whatever", async () => {
  const [first, second] = await fill(2);
  const [area] = await store.listAreas();
  await store.updateTask(first!, { areaId: area!.id });
  const read = () => requestsOf(async () => [await store.listTasks(), await store.listEdges()]);
  await read();
  expect(await read()).toHaveLength(0);
  await store.createEdge(first!, second!);
  expect(await read()).toHaveLength(1);
  await store.setSettings({ workStart: "07:00" });
  expect(await read()).toHaveLength(0);

  // What this computer alone knows shows at once.
  setTaskFolder("cloud", first!, dataDir());
  expect(await read()).toHaveLength(0);
  expect(await store.listTasks()).toMatchObject([{ id: first, folder: dataDir() }, { folder: null }]);
});

test("while agents are at work, only their sessions are read again", async () => {
  const [taskId] = await fill(1);
  const [over, live] = [
    await store.createSession({ taskId: taskId!, agent: "claude", status: "done" }),
    await store.createSession({ taskId: taskId!, agent: "claude", status: "running" }),
  ];
  await store.listSessions();
  const usage = used();
  const readAfter = async (id: string, change: SessionPatch) => {
    await store.updateSession(id, change);
    const [request, ...others] = await requestsOf(() => store.listSessions());
    expect(others).toEqual([]);
    return request?.line;
  };
  expect(await readAfter(live.id, { usage })).toContain(`id=in.%28${live.id}%29`);
  expect((await store.listSessions()).find(({ id }) => id === live.id)).toMatchObject({ usage });
  expect(await readAfter(over.id, { usage })).not.toContain("id=in.");
  expect(await readAfter(live.id, { status: "finished" })).not.toContain("id=in.");
  expect(await store.listSessions()).toMatchObject(Array(2).fill({ usage }));
});

test("in an older database any change has all lists read again", async () => {
  await fill(2);
  const { fetch } = globalThis;
  vi.stubGlobal("fetch", async (...asked: Parameters<typeof fetch>) => {
    const answer = await fetch(...asked);
    if (!String(asked[0]).includes("/user_state")) return answer;
    const [{ user_id, version }] = await answer.json();
    return Response.json([{ user_id, version }]);
  });
  const read = () => requestsOf(async () => [await store.listTasks(), await store.listEdges()]);
  await read();
  expect(await read()).toHaveLength(0);
  await store.setSettings({ workStart: "07:00" });
  expect(await read()).toHaveLength(3);
});

test("a sign-in that ends while a page is read leaves the next one the whole plan", async () => {
  const person = await account.signIn({ email: "ada@example.com", code: "given" });
  await fill(2);
  before("/tasks?", () =>
    account.cloud.database.query("delete from auth.sessions where user_id = $1", [person.id]),
  );
  expect(await store.listTasks()).toEqual([]);
  await account.signIn({ email: "ada@example.com", code: "given" });
  expect(await store.listTasks()).toHaveLength(2);
});

test("a sign-in that lacked a code while a page was read has the whole plan again after one", async () => {
  const { id, session } = await account.signIn({ email: "eva@example.com", code: "given" });
  await fill(2);
  const isGood = (until: string) =>
    account.cloud.database.query(`update auth.sessions set not_after = ${until} where user_id = $1`, [id]);
  before("/tasks?", () => isGood("now()"));
  expect(await store.listTasks()).toEqual([]);
  await isGood("null");
  await account.cloud.database.exec(
    "update auth.mfa_amr_claims set updated_at = now() + interval '1 minute' where authentication_method = 'totp'",
  );
  const renewed = JSON.stringify({ ...session, expires_at: 1 });
  writeFileSync(join(dataDir(), "session.json"), JSON.stringify({ "sb-127-auth-token": renewed }));
  expect(await store.listTasks()).toHaveLength(2);
});

/** What tells the states of a list apart, in the database's words, and as a page reads it. */
const LISTS: Record<string, [columns: string, shown: () => Promise<unknown[][]>]> = {
  areas: ["id", async () => (await store.listAreas()).map(({ id }) => [id])],
  projects: ["id, area_id", async () => (await store.listProjects()).map(({ id, areaId }) => [id, areaId])],
  tasks: [
    "id, title, area_id, project_id",
    async () =>
      (await store.listTasks()).map(({ id, title, areaId, projectId }) => [id, title, areaId, projectId]),
  ],
  edges: ["id", async () => (await store.listEdges()).map(({ id }) => [id])],
  sessions: [
    "id, status, usage ->> 'activeSeconds'",
    async () =>
      (await store.listSessions()).map(({ id, status, usage }) => [
        id,
        status,
        usage && String(usage.activeSeconds),
      ]),
  ],
  events: ["id, area_id", async () => (await store.listEvents()).map(({ id, areaId }) => [id, areaId])],
};

/** Has the database note every state of the plan, by its version. */
const noteStates = () =>
  account.cloud.database.exec(`
    create table private.states (version int, lists jsonb);
    create function private.note_state() returns trigger language plpgsql security definer as $$
    begin
      insert into private.states values (new.version, jsonb_build_object(${Object.entries(LISTS).map(
        ([table, [columns]]) =>
          `'${table}', (select jsonb_agg(jsonb_build_array(${columns})) from public.${table} where user_id = new.user_id)`,
      )}));
      return null;
    end $$;
    create constraint trigger note_state after insert or update on public.user_state
    deferrable initially deferred for each row execute function private.note_state()`);

const GONE = "23503";

const any = <Row extends { id: unknown }>(rows: readonly Row[]): Row["id"] => {
  if (rows.length === 0) throw { code: GONE };
  return rows[Math.floor(Math.random() * rows.length)]!.id;
};

const used = () => ({
  ...{ conversations: {}, costUsd: 0, models: [], at: new Date().toISOString() },
  activeSeconds: Math.ceil(Math.random() * 1e6),
});

const CHANGES: (() => Promise<unknown>)[] = [
  async () => store.createTask({ title: "New", projectId: any(await store.listProjects()) }),
  async () => store.updateTask(any(await store.listTasks()), { title: String(Math.random()) }),
  async () => store.createEdge(any(await store.listTasks()), any(await store.listTasks())),
  async () => store.deleteTask(any(await store.listTasks())),
  async () =>
    store.createSession({ taskId: any(await store.listTasks()), agent: "claude", status: "running" }),
  async () => store.updateSession(any(await store.listSessions()), { usage: used() }),
  async () => store.updateSession(any(await store.listSessions()), { usage: used() }),
  async () => store.updateSession(any(await store.listSessions()), { status: "finished" }),
  async () => store.deleteProject(any(await store.listProjects())),
  async () => store.deleteArea(any(await store.listAreas())),
  async () => restoreCopy((await dataCopies())[0]!.id),
];

test("no page shows an older plan than there was when it was asked for", async () => {
  await noteStates();
  await resetData("sample");
  await resetData("sample");
  const version = async () => Number((await accountRows().from("user_state").select().single()).data.version);
  const { fetch } = globalThis;
  // Requests and answers overtake each other.
  const lag = async () => {
    for (let turns = Math.random() * 30; turns > 0; turns--) await turn();
  };
  vi.stubGlobal("fetch", async (...asked: Parameters<typeof fetch>) => {
    await lag();
    const answer = await fetch(...asked);
    await lag();
    return answer;
  });

  let writers = 3;
  const write = async () => {
    for (let count = 0; count < 25; count++) {
      await asOneRequest(CHANGES[Math.floor(Math.random() * CHANGES.length)]!).catch((failure) => {
        if (failure.code !== GONE) throw failure;
      });
    }
    writers--;
  };
  const pages: { from: number; to: number; shown: Record<string, unknown[][]> }[] = [];
  const read = async () => {
    while (writers > 0) {
      const from = await version();
      const shown = await asOneRequest(async () => {
        await store.stateVersion();
        const lists = Object.entries(LISTS).map(async ([table, [, shown]]) => [table, await shown()]);
        return Object.fromEntries(await Promise.all(lists));
      });
      pages.push({ from, to: await version(), shown });
    }
  };
  await Promise.all([write(), write(), write(), read(), read(), read()]);

  const { rows } = await account.cloud.database.query<{
    version: number;
    lists: Record<string, unknown[][] | null>;
  }>("select * from private.states");
  const textOf = (list: unknown[][] | null) =>
    (list ?? [])
      .map((row) => row.join())
      .sort()
      .join("\n");
  for (const { from, to, shown } of pages) {
    const states = rows.filter(({ version }) => version >= from && version <= to);
    // Of sessions those at work may be newer than the others.
    const { sessions, ...whole } = shown;
    const known = new Set(states.flatMap(({ lists }) => lists.sessions ?? []).map(String));
    expect(sessions!.map(String).filter((row) => !known.has(row))).toEqual([]);
    for (const [table, list] of Object.entries(whole)) {
      const possible = states.map(({ lists }) => textOf(lists[table]!));
      expect(possible, `${table} between ${from} and ${to}`).toContain(textOf(list));
    }
  }
});
