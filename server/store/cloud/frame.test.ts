import { beforeEach, expect, test } from "vitest";
import { saveTasks } from "../../plan/repeats.ts";
import { inAccount } from "../both-stores.testing.ts";
import { store } from "../facade.ts";

const account = inAccount();

beforeEach(async () => {
  await account.begin();
});

/** The requests for rows that `work` makes, but for those that ask whether anything has changed. */
async function requestsOf(work: () => Promise<unknown>) {
  const before = account.cloud.requests.length;
  await work();
  const requests = account.cloud.requests.slice(before);
  return requests.filter(({ line }) => line.includes("/rest/") && !line.includes("/user_state"));
}

const row = (at: number) => ({ title: `Task ${at}`, created_at: "", updated_at: "", sort_order: at });

async function fill(tasks: number): Promise<number[]> {
  const { accountRows } = await import("../../account/client.ts");
  const rows = Array.from({ length: tasks }, (_, at) => row(at));
  const made = await accountRows().from("tasks").insert(rows).select("id").throwOnError();
  return made.data.map(({ id }) => id);
}

test("long lists are read in pages, and asked for in pieces", async () => {
  const first = await fill(1000);
  expect(await requestsOf(() => store.listTasks()), "two pages, and the sub-tasks").toHaveLength(3);
  await fill(1);
  expect(await requestsOf(() => store.listTasks())).toHaveLength(2);
  expect((await store.listTasks()).map(({ sortOrder }) => sortOrder).at(-1)).toBe(999);
  expect(await requestsOf(() => store.reportsForTasks(first.slice(0, 250)))).toHaveLength(3);
  expect(await requestsOf(() => store.listTasks({ areaId: "work" }))).toHaveLength(0);
  const changed = new Map(first.slice(0, 3).map((id) => [id, { priority: 1 } as const]));
  expect(await requestsOf(() => saveTasks(changed)), "one reads them, one saves them").toHaveLength(2);
});

test("a list is read again once what it shows has changed, whoever did it, and by whatever", async () => {
  const [first, second] = await fill(2);
  const [area] = await store.listAreas();
  await store.updateTask(first!, { areaId: area!.id });
  await store.addSubtask(first!, "Step");
  const read = () => requestsOf(async () => [await store.listTasks(), await store.listEdges()]);
  await read();
  expect(await read()).toHaveLength(0);
  await store.createEdge(first!, second!);
  expect(await read()).toHaveLength(1);
  await store.deleteArea(area!.id);
  expect((await store.listTasks()).map(({ areaId }) => areaId)).toEqual([null, null]);
  await store.deleteTask(first!);
  expect(await store.listEdges()).toEqual([]);
  // An end of the sign-in makes every list empty, and tells nobody.
  await account.signIn({ email: "next@example.com", code: "given" });
  expect(await store.listTasks()).toEqual([]);
});

test("nothing is asked for before the code was given, and what doesn't answer is called so", async () => {
  account.cloud.failNext("GET /rest/v1/areas", { status: 502, code: "", message: "<html>" });
  await expect(store.listAreas()).rejects.toThrow("Tavrenly Cloud doesn't answer. Try again in a moment.");
  await account.begin({ code: "due" });
  const refused = () => expect(store.listAreas()).rejects.toThrow("Sign in to Tavrenly first.");
  expect(await requestsOf(refused)).toEqual([]);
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

test("a database from before this planner is called so", async () => {
  const { database } = account.cloud;
  const refused = () => expect(store.createTask({ title: "Sail" })).rejects.toThrow("needs an update");
  account.cloud.failNext("POST /rest/v1/rpc/save_together", { status: 404, code: "PGRST202", message: "" });
  await refused();
  await database.exec("alter table tasks rename needs to others");
  await refused();
  await database.exec("alter table tasks rename others to needs");
});
