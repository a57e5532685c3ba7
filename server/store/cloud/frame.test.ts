import { beforeEach, expect, test, vi } from "vitest";
import type { Area } from "../../domain/types.ts";
import { saveTasks } from "../../plan/repeats.ts";
import { inAccount } from "../both-stores.testing.ts";
import { store } from "../facade.ts";

const page = vi.hoisted(() => ({ request: new Headers() }));
vi.mock("next/headers.js", () => ({ headers: async () => page.request }));

const account = inAccount();

beforeEach(async () => {
  page.request = new Headers();
  await account.begin();
});

test("nothing is asked for before the code was given, and what doesn't answer is called so", async () => {
  const fail = () =>
    account.cloud.failNext("GET /rest/v1/areas", { status: 540, code: "", message: "Project paused" });
  fail();
  expect(await store.listAreas()).toHaveLength(5);
  for (let tries = 0; tries < 3; tries++) fail();
  await expect(store.listAreas()).rejects.toThrow("Tavrenly Cloud doesn't answer. Try again in a moment.");
  await account.begin({ code: "due" });
  const refused = () => expect(store.listAreas()).rejects.toThrow("Sign in to Tavrenly first.");
  expect(await account.rowRequestsOf(refused)).toEqual([]);
});

test("a save that breaks off leaves nothing, and one that others were quicker with is made anew", async () => {
  const { id } = await store.createTask({ title: "Water the plants", repeat: "week", subtasks: ["Kitchen"] });
  const finish = () => saveTasks(new Map([[id, { status: "done" }]]));
  await account.cloud.database.exec(
    "alter table subtasks add constraint full_disk check (title = '') not valid",
  );
  await expect(finish()).rejects.toThrow("full_disk");
  await account.cloud.database.exec("alter table subtasks drop constraint full_disk");
  expect(await store.listTasks()).toMatchObject([{ id, status: "todo", repeat: "week" }]);
  account.cloud.failNext("POST /rest/v1/rpc/save_together", { status: 540, code: "" });
  await store.updateTask(id, { priority: 1 });

  const add = (text: string) =>
    saveTasks(new Map([[id, ({ description }) => ({ description: description + text })]]));
  await Promise.all([add("a"), add("b"), finish(), finish()]);
  const tasks = await store.listTasks();
  expect(tasks).toMatchObject([
    { id, status: "done", repeat: null },
    { status: "todo", repeat: "week", subtasks: [{ title: "Kitchen" }] },
  ]);
  expect([...tasks[0]!.description].sort()).toEqual(["a", "b"]);
});

test("what is added is there once though its answer gets lost with the line", async () => {
  const [{ id: areaId }] = (await store.listAreas()) as [Area, ...Area[]];
  const day = { start: "2026-03-09T10:00", end: "2026-03-09T11:00" };
  const adding = [
    () => store.createArea({ name: "Garden", color: "#6A8DC3" }),
    () => store.createProject({ name: "Pond", areaId }),
    () => store.createEvent({ title: "Talk", ...day }),
  ];
  const { fetch } = globalThis;
  for (const add of adding) {
    let tries = 0;
    vi.stubGlobal("fetch", async (...given: Parameters<typeof fetch>) => {
      if (given[1]?.method === "POST") tries++;
      const answer = tries < 2 || tries > 3 ? await fetch(...given) : null;
      if (answer && tries !== 1) return answer;
      throw new TypeError("fetch failed");
    });
    await add().finally(() => vi.unstubAllGlobals());
    // A slow answer is asked for once more.
    expect(tries).toBeGreaterThan(3);
  }
  expect(await store.listAreas()).toHaveLength(6);
  expect(await store.listProjects()).toHaveLength(1);
  expect(await store.listEvents()).toHaveLength(1);
});

test("what a page adds is there once though it heard no answer and asks again", async () => {
  const { id } = await store.createTask({ title: "Trip" });
  const talk = { title: "Talk", start: "2026-03-09T10:00", end: "2026-03-09T11:00" };
  const add = () => {
    page.request = new Headers({ "x-tavrenly-receipt": "tn_saved_1" });
    return Promise.all([
      store.createTask({ title: "Pack", subtasks: ["Bag"] }),
      store.createEvent(talk),
      // Both are wanted.
      store.addSubtask(id, "Ticket"),
      store.addSubtask(id, "Ticket"),
    ]);
  };
  expect(await add()).toEqual(await add());
  const tasks = async () =>
    (await store.listTasks()).map(({ subtasks }) => subtasks.map(({ title }) => title));
  expect(await tasks()).toEqual([["Ticket", "Ticket"], ["Bag"]]);
  expect(await store.listEvents()).toHaveLength(1);
  page.request = new Headers();
  await store.addSubtask(id, "Ticket");
  expect(await tasks()).toEqual([["Ticket", "Ticket", "Ticket"], ["Bag"]]);
});

test("a database from before this planner is called so", async () => {
  const { database } = account.cloud;
  const refused = () => expect(store.createTask({ title: "Sail" })).rejects.toThrow("needs an update");
  account.cloud.failNext("POST /rest/v1/rpc/save_together", { status: 404, code: "PGRST202", message: "" });
  await refused();
  await database.exec("alter table tasks rename needs to others");
  await refused();
  await database.exec("alter table tasks rename others to needs");
});
