import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { activeDevice } from "../../account/connection.ts";
import {
  areaFolder,
  projectFolder,
  setAreaFolder,
  setProjectFolder,
  setProjectServers,
  setTaskFolder,
} from "../../device/bindings.ts";
import { deviceConfig } from "../../device/config.ts";
import { readBase, readPatch, writeBase, writePatch } from "../../device/diffs.ts";
import { attachmentPath } from "../../device/images.ts";
import type { SessionDiff } from "../../domain/types.ts";
import { asOneRequest } from "../../process/request.ts";
import { inAccount } from "../both-stores.testing.ts";
import { store } from "../facade.ts";
import { freshStart } from "../fresh-start.testing.ts";
import { db, localDbPath } from "../local/db.ts";
import { Connection } from "../local/sqlite.ts";
import { importLegacy } from "./import.ts";
import { hasOwnPlan, legacySummary } from "./legacy.ts";
import { moveToThisComputer } from "./move.ts";
import { dataCopies, dataSummary, deleteCopy, resetData, restoreCopy } from "./plan-in-use.ts";

const account = inAccount();
let folder: string;
beforeEach(() => {
  folder = freshStart();
});

const signIn = (name: string) => account.signIn({ email: `${name}@example.com`, code: "given" });
const signOut = () => rmSync(join(folder, "session.json"));

/** All that a person sees of the plan in use, whatever ids it has there. */
async function seen() {
  const [areas, projects, tasks, edges, events, settings, preferences] = await Promise.all([
    store.listAreas(),
    store.listProjects(),
    store.listTasks(),
    store.listEdges(),
    store.listEvents(),
    store.getSettings(),
    store.listPreferences(),
  ]);
  const sessions = await store.listSessions();
  const reports = await store.reportsForTasks(tasks.map(({ id }) => id));
  const happened = await store.sessionEventsFor(sessions.map(({ id }) => id));
  const names = new Map<unknown, string>([
    ...[...areas, ...projects].map(({ id, name }) => [id, name] as const),
    ...tasks.map(({ id, key }) => [id, key] as const),
  ]);
  const plan = { areas, projects, tasks, edges, events, settings, preferences, sessions };
  return JSON.parse(
    JSON.stringify({ ...plan, reports: [...reports.values()], happened: Object.values(happened) }),
    (field, value) => (field === "id" ? undefined : /Id$/.test(field) ? (names.get(value) ?? null) : value),
  );
}

const rowsHere = () =>
  ["areas", "projects", "tasks", "sessions", "settings", "preferences"].map((table) =>
    db().all(`SELECT * FROM ${table}`),
  );

/** A picture that an agent attached to the task. */
async function attach(taskId: number, id: string): Promise<void> {
  mkdirSync(join(folder, "attachments"), { recursive: true });
  writeFileSync(join(folder, "attachments", `${id}.png`), "");
  const image = { id, file: `${id}.png`, mime: "image/png", bytes: 9, width: 3, height: 3 } as const;
  await store.addAttachment(image, { taskId });
}

test("the sample plan is nobody's own until something in it is changed", async () => {
  await store.listTasks();
  expect(hasOwnPlan()).toBe(false);
  await store.createTask({ title: "Mine" });
  expect(hasOwnPlan()).toBe(true);
  // As summer time ends, the second 2:30 of the night.
  onTestFinished(() => void vi.useRealTimers());
  vi.setSystemTime("2026-10-25T01:30:00Z");
  freshStart({ seed: "sample" });
  await store.listTasks();
  expect(hasOwnPlan()).toBe(false);
  const step = (await store.getTask("WRK-27"))!.subtasks[0]!;
  await store.setSubtaskDone(step.id, !step.done);
  expect(hasOwnPlan()).toBe(true);
});

const IMAGE = "0123456789abcdef";

/** Work of an agent on a new task, with all that lies beside the plan for it. */
async function work(): Promise<void> {
  const { id: taskId } = await store.createTask({ title: "Paint", status: "progress" });
  const session = await store.createSession({ taskId, agent: "claude", status: "running" });
  await attach(taskId, IMAGE);
  writeBase(session.id, { folder });
  const diff = { base: "abcd", patchId: writePatch("+ red") } as SessionDiff;
  await store.createReport({ taskId, sessionId: session.id, summary: "Red", diff });
}

/** What the plan in use names of it and still finds, how the session stands, and its last event. */
async function workSeen() {
  const [task] = (await store.listTasks()).filter(({ title }) => title === "Paint");
  const session = (await store.latestSession(task!.id))!;
  const image = await store.attachmentFile(IMAGE);
  const { patchId } = (await store.latestReport(task!.id))!.diff!;
  return [
    image?.here && existsSync(attachmentPath(image.file)),
    readPatch(patchId!),
    readBase(session.id),
    `${task!.status} ${session.status}`,
    (await store.sessionEvents(session.id)).at(-1)?.text,
  ];
}

async function deleteAll(): Promise<void> {
  for (const { id } of await store.listTasks()) await store.deleteTask(id);
}

test("each plan keeps its images and diffs when every task of the other is deleted, and its agents stay behind", async () => {
  await work();
  const found = [true, "+ red", { folder }];
  const closed = [...found, "todo closed", "Closed when this computer signed in or out"];
  await signIn("hal");
  await importLegacy();
  expect(await workSeen()).toEqual(closed);
  await deleteAll();
  signOut();
  expect(await workSeen()).toEqual([...found, "progress running", undefined]);

  await signIn("ida");
  await importLegacy();
  await moveToThisComputer();
  vi.spyOn(Connection.prototype, "copyTo").mockImplementationOnce(() => {
    throw new Error("The disk is full.");
  });
  await expect(moveToThisComputer()).rejects.toThrow("The disk is full.");
  signOut();
  expect(await workSeen()).toEqual(closed);
  await resetData("empty");
  const [copy] = await dataCopies();
  await restoreCopy(copy!.id);
  await deleteAll();
  await deleteCopy(copy!.id);
  await signIn("ida");
  expect((await workSeen()).slice(0, 3)).toEqual(found);
});

test("a copy of the account that is put back finds its images and diffs, though their task was deleted", async () => {
  await signIn("kim");
  await work();
  await resetData("empty");
  const [copy] = await dataCopies();
  await restoreCopy(copy!.id);
  await deleteAll();
  await restoreCopy(copy!.id);
  expect((await workSeen()).slice(0, 3)).toEqual([true, "+ red", { folder }]);
});

/** What is asked for there is done, but as many of its answers get lost. */
function loseAnswers(left: Record<string, number>): Record<string, number> {
  const send = globalThis.fetch;
  vi.spyOn(globalThis, "fetch").mockImplementation(async (address, request) => {
    const answer = await send(address, request);
    const place = Object.keys(left).find((place) => String(address).includes(place));
    if (!place || !left[place]) return answer;
    left[place] -= 1;
    throw new TypeError("fetch failed");
  });
  return left;
}

test("a plan comes once, with its folders and images, over a line on which answers get lost", async () => {
  await work();
  setAreaFolder("work", folder);
  await signIn("joe");
  // A look at whether the plan is there fails twice: each one is asked for three times.
  const left = loseAnswers({ begin_arrival: 1, arrivals: 1, take_in: 1, "areas?select=id&": 6 });
  expect(await importLegacy()).toMatchObject({ tasks: 1 });
  vi.restoreAllMocks();
  expect((await workSeen()).slice(0, 3)).toEqual([true, "+ red", { folder }]);
  expect(areaFolder((await store.listAreas())[0]!.id)).toBe(folder);
  expect(Object.values(left)).toEqual([0, 0, 0, 0]);
});

test("a plan moves into an account and back, and looks as before each time", async () => {
  folder = freshStart({ seed: "sample" });
  await store.setSettings({ workStart: "07:15" });
  const { id } = (await store.getTask("WRK-31"))!;
  setAreaFolder("work", folder);
  setProjectFolder("q4", folder);
  setProjectServers("q4", ["github"]);
  setTaskFolder("local", id, folder);
  await attach(id, IMAGE);
  const [before, rows] = [await seen(), rowsHere()];

  await signIn("ada");
  expect(legacySummary()).toEqual({ file: localDbPath(), areas: 5, projects: 7, tasks: 28 });
  // Two windows ask for it at the same moment.
  expect(await Promise.allSettled([importLegacy(), importLegacy()])).toMatchObject([
    { value: { areas: 5, projects: 7, tasks: 28 } },
    { reason: { message: expect.stringContaining("Your account already has projects or tasks.") } },
  ]);
  expect(await seen()).toEqual(before);
  expect(await store.attachmentFile(IMAGE)).toMatchObject({ here: true });
  expect(rowsHere()).toEqual(rows);
  expect(Object.keys(deviceConfig().folders)).toEqual([
    (await store.listProjects()).find(({ name }) => name === "Q4 planning")!.id,
  ]);

  const elsewhere = (await store.getTask("WRK-33"))!.id;
  await attach(elsewhere, "fedcba9876543210");
  rmSync(join(folder, "attachments/fedcba9876543210.png"));
  await store.updateTask(elsewhere, { title: "Changed in the account" });
  const inTheAccount = await seen();
  expect(await moveToThisComputer()).toEqual({ areas: 5, projects: 7, tasks: 28 });
  expect(await seen()).toEqual(inTheAccount);
  signOut();
  expect(await seen()).toEqual(inTheAccount);
  expect([projectFolder("q4-planning"), deviceConfig().servers["q4-planning"]]).toEqual([folder, ["github"]]);
  expect(db().all("SELECT id FROM attachments")).toEqual([{ id: IMAGE }]);
  expect(
    readdirSync(folder).filter((name) => /^ombrisk-before-move-\d{8}-\d{6}\.db$/.test(name)),
  ).toHaveLength(1);
});

test("an import that breaks off leaves the account and the folders as they were, and works the next time", async () => {
  folder = freshStart({ seed: "sample" });
  db();
  setProjectFolder("q4", folder);
  await signIn("bob");
  // Nothing but a calendar and an area of one's own: the account counts as empty.
  await store.createEvent({ title: "Choir", start: "2026-03-05T19:00", end: "2026-03-05T20:00" });
  await store.createArea({ name: "Music", color: "#123456" });
  await activeDevice();
  const [before, device] = [await seen(), deviceConfig()];

  account.cloud.failNext("POST /rest/v1/arrivals", { message: "The disk is full." });
  await expect(importLegacy()).rejects.toThrow("The disk is full.");
  expect(deviceConfig()).toBe(device);
  account.cloud.failNext("POST /rest/v1/rpc/take_in");
  await expect(importLegacy()).rejects.toThrow("Internal error");
  expect([await seen(), deviceConfig().folders]).toEqual([before, device.folders]);
  expect(await dataCopies()).toEqual([]);

  await importLegacy();
  const [copy] = await dataCopies();
  expect(copy).toMatchObject({ reason: "empty", areas: 6, tasks: 0, events: 1 });
  await restoreCopy(copy!.id);
  expect((await seen()).events).toEqual(before.events);
});

test("nothing of a plan on its way into one account gets into that of somebody who signs in meanwhile", async () => {
  await store.createTask({ title: "Of Fay" });
  await signIn("fay");
  const moving = asOneRequest(importLegacy);
  const { requests } = account.cloud;
  const from = requests.length;
  const isOnItsWay = () => requests.slice(from).some(({ line }) => line.startsWith("POST /rest/v1/arrivals"));
  await vi.waitUntil(isOnItsWay, { interval: 1, timeout: 60_000 });
  await signIn("gil");
  await expect(moving).rejects.toThrow("Sign in to Tavrenly first.");
  expect(await dataSummary()).toEqual({ areas: 5, projects: 0, tasks: 0, events: 0 });
  await signIn("fay");
  expect(await dataSummary()).toEqual({ areas: 5, projects: 0, tasks: 0, events: 0 });
});

test("an old file moves too, and equal keys and odd times don't stop it", async () => {
  await store.createTask({ title: "First", areaId: "work" });
  db().insert("areas", { id: "w", name: "Work", key: "wrk", color: "#123456" });
  const second = { title: "Second", area_id: "w", sort_order: 2, created_at: "", updated_at: "", folder };
  db().insert("tasks", { ...second, key: "wrk-1" });
  db().insert("events", { title: "Odd", start_at: "2026-03-05T19:00:30", end_at: "2026-03-05T20:00" });
  db().exec(
    "DROP TABLE attachments; DROP TABLE reports; DROP TABLE preferences; ALTER TABLE tasks DROP COLUMN needs",
  );
  await signIn("cleo");
  expect(await importLegacy()).toEqual({ areas: 6, projects: 0, tasks: 2 });
  expect((await store.listTasks()).map(({ title, key, folder }) => [title, key, folder])).toEqual([
    ["First", "WRK-1", null],
    ["Second", "WR2-1", folder],
  ]);
  expect(await store.listEvents()).toEqual([]);

  writeFileSync(localDbPath(), "This is no database. ".repeat(300));
  expect(legacySummary()).toBeNull();
  rmSync(localDbPath());
  expect(legacySummary()).toBeNull();
  await resetData("empty");
  await expect(importLegacy()).rejects.toThrow("There is no local Tavrenly data on this computer.");
});

test("starting over in an account can be undone, and ten copies stay", async () => {
  await signIn("dora");
  const { areas } = await seen();
  await resetData("sample");
  expect(await dataSummary()).toEqual({ areas: 5, projects: 7, tasks: 28, events: 8 });
  const [work] = await store.listAreas();
  expect((await store.createTask({ title: "Next", areaId: work!.id })).key).toBe("WRK-37");
  setAreaFolder(work!.id, folder);
  const before = await store.listTasks();

  await resetData("empty");
  expect(await dataSummary()).toEqual({ areas: 5, projects: 0, tasks: 0, events: 0 });
  // The database gives a new account its areas.
  expect((await seen()).areas).toEqual(areas);
  const [copy] = await dataCopies();
  expect(copy).toMatchObject({ reason: "empty", tasks: 29 });
  loseAnswers({ restore_account_copy: 1 });
  await restoreCopy(copy!.id);
  vi.restoreAllMocks();
  expect([await store.listTasks(), areaFolder(work!.id)]).toEqual([before, folder]);
  expect((await dataCopies())[0]).toMatchObject({ reason: "restore", tasks: 0 });

  const [oldest] = (await dataCopies()).slice(-1);
  for (let n = 0; n < 8; n++) await resetData("empty");
  const copies = await dataCopies();
  expect([copies.length, copies.some(({ id }) => id === oldest!.id)]).toEqual([10, false]);
  for (const id of ["", `{${copies[0]!.id}}`, copies[0]!.id.toUpperCase(), oldest!.id]) {
    await expect(restoreCopy(id)).rejects.toThrow("That copy isn't there any more.");
  }
  await deleteCopy(copies[0]!.id);
  await deleteCopy(copies[0]!.id);
  expect(await dataCopies()).toEqual(copies.slice(1));
});

test("a long account arrives whole, as it is once it was read, and areas of one name get ids of their own", async () => {
  const { id: owner } = await signIn("eve");
  for (const name of ["work!", "仕事"]) await store.createArea({ name, color: "#123456" });
  await store.updateArea((await store.listAreas())[1]!.id, { sort: 10 });
  const kept = await store.createTask({ title: "Kept" });
  await account.cloud.database.query(
    `insert into public.sessions (user_id, id, task_id, agent, status, started_at)
      select $1, left(md5(n::text), 16), $2, 'claude', 'done', '2026-03-05T09:00:00' from generate_series(1, 2500) n`,
    [owner, kept.id],
  );
  const gone = await store.createTask({ title: "Gone" });
  const send = globalThis.fetch;
  vi.spyOn(globalThis, "fetch").mockImplementation(async (address, request) => {
    const answer = await send(address, request);
    if (/rest\/v1\/tasks/.test(String(address)) && request?.method === "GET") {
      vi.mocked(globalThis.fetch).mockImplementation(send);
      await store.deleteTask(gone.id);
    }
    return answer;
  });
  await moveToThisComputer();
  vi.restoreAllMocks();
  signOut();
  const areas = ["work", "health", "learning", "dev", "work-2", "area", "personal"];
  expect((await store.listAreas()).map(({ id }) => id)).toEqual(areas);
  expect((await store.listTasks()).map(({ id, title }) => [id, title])).toEqual([[1, "Kept"]]);
  expect(await store.listSessions()).toHaveLength(2500);
  // There was nothing here that could be missed.
  expect(readdirSync(folder).filter((name) => name.includes("before-move"))).toEqual([]);
});
