import { beforeEach, expect, test, vi } from "vitest";
import { fmtDay } from "../../domain/date-words.ts";
import { addDaysStr, dateOnly, parseLocal, todayStr } from "../../domain/dates.ts";
import { askForFolder, type FolderApproval } from "../../sessions/folder-requests.ts";
import type { TaskPatch } from "../../store/contract.ts";
import { store } from "../../store/facade.ts";
import { freshStart } from "../../store/fresh-start.testing.ts";
import { plannerActions as actions } from "./index.ts";

beforeEach(() => {
  freshStart();
});

const task = async (title: string, fields = {}) => {
  const { key } = await actions.createTaskAction({ title, ...fields });
  return (await store.getTask(key!))!;
};
const project = async (name: string, areaId = "work") =>
  (await actions.createProjectAction({ name, areaId })).id!;

test("a repeating task comes back once, and both its keys are named", async () => {
  const today = todayStr();
  const weekly = await task("Water the plants", {
    plannedDate: today,
    repeat: "week",
    subtasks: ["Balcony"],
  });
  const day = addDaysStr(today, 7);
  expect(await actions.updateTaskAction(weekly.id, { status: "done" })).toEqual({
    ok: true,
    refresh: true,
    message: `${weekly.key} comes back as INB-2 on ${fmtDay(day)}`,
  });
  vi.useFakeTimers({ toFake: ["Date"], now: parseLocal(day) });
  expect(await actions.updateTaskAction(weekly.id, { status: "done" })).toEqual({ ok: true, refresh: true });
  vi.useRealTimers();
  const [before, next, ...more] = await store.listTasks();
  expect(more).toEqual([]);
  expect(before).toMatchObject({ status: "done", repeat: null });
  expect(dateOnly(before!.completedAt!)).toBe(today);
  expect(next).toMatchObject({ status: "todo", repeat: "week", plannedDate: day });
  expect(next!.subtasks.map(({ title }) => title)).toEqual(["Balcony"]);
});

test("what is added where an agent has just deleted the area or project is added without", async () => {
  const site = await project("Site");
  expect(await task("Kept", { areaId: "gone", projectId: "gone" })).toMatchObject({ key: "INB-1" });
  expect(await task("Kept too", { areaId: "gone", projectId: site })).toMatchObject({ projectId: site });
  const hours = { start: "2026-03-04T10:00", end: "2026-03-04T11:00" };
  await actions.createEventAction({ title: "Team", areaId: "gone", ...hours });
  expect((await store.listEvents())[0]).toMatchObject({ title: "Team", areaId: null });
});

test("a due date that was moved by some days moves as many from where an agent has put it meanwhile", async () => {
  const { id, key } = await task("Report", { dueDate: "2026-12-05" });
  const began = { dueDate: "2026-12-05" };
  expect(await actions.updateTaskAction(id, { dueDate: "2026-12-07" }, began)).not.toHaveProperty("message");
  await store.updateTask(id, { dueDate: "2026-12-20T15:00" });
  expect(await actions.updateTaskAction(id, { dueDate: "2026-12-07" }, began)).toMatchObject({
    message: `${key} is now due ${fmtDay("2026-12-22")}`,
  });
  expect(await store.getTask(id)).toMatchObject({ dueDate: "2026-12-22T15:00" });
  // The end of an overdue bar is today, not its due time.
  await actions.updateTaskAction(id, { dueDate: "2026-12-24" }, { dueDate: "2026-12-22T15:00" });
  expect(await store.getTask(id)).toMatchObject({ dueDate: "2026-12-24" });
});

test("a text for a task of the plan before isn't saved in the one that has its number now", async () => {
  const { id, createdAt } = await task("New");
  const began = { createdAt: "2020-01-01T08:00:00" };
  expect(await actions.updateTaskAction(id, { title: "Old" }, began)).toMatchObject({ ok: false });
  expect(await actions.updateTaskAction(id, { title: "Newer" }, { createdAt })).toMatchObject({ ok: true });
  expect(await store.listTasks()).toMatchObject([{ title: "Newer" }]);
});

test("what two windows change at the same moment is all kept", async () => {
  const began = { description: "Pack", needs: ["Figma"] };
  const { id } = await task("Trip", began);
  const edit = (patch: TaskPatch) => actions.updateTaskAction(id, patch, began);
  await Promise.all([edit({ description: "Tickets\nPack" }), edit({ description: "Pack\nKeys" })]);
  await Promise.all([edit({ needs: ["Figma", "Gmail"] }), edit({ needs: ["Figma", "Notion"] })]);
  const { description, needs } = (await store.getTask(id))!;
  expect([description, needs.toSorted()]).toEqual(["Tickets\nPack\nKeys", ["Figma", "Gmail", "Notion"]]);

  const swim = { title: "Swim", start: "2026-03-04T10:00", end: "2026-03-04T11:00" };
  await actions.createEventAction(swim);
  const { id: eventId } = (await store.listEvents())[0]!;
  const shown = { ...swim, weekly: false };
  const move = (start: string, end: string) =>
    actions.updateEventAction(eventId, swim.start, { ...shown, start, end }, shown);
  await Promise.all([
    move("2026-03-05T10:00", "2026-03-05T11:00"),
    move("2026-03-04T15:00", "2026-03-04T16:00"),
  ]);
  expect(await store.getEvent(eventId)).toMatchObject({ start: "2026-03-05T15:00", end: "2026-03-05T16:00" });

  const from = { topic: "Planning", text: "Calls after noon" };
  await actions.savePreferencesAction({ add: [from] });
  const [preference] = await store.listPreferences();
  const write = (text: string) =>
    actions.savePreferencesAction({ change: [{ id: preference!.id, text, from }] });
  await Promise.all([write("Short calls after noon"), write("Calls after noon, never on Friday")]);
  expect(await store.listPreferences()).toMatchObject([{ text: "Short calls after noon, never on Friday" }]);
});

test("what a window saves that hasn't seen another's change leaves that in place", async () => {
  const { id } = await task("Call Anna", { needs: ["Figma"] });
  const seen = { title: "Call Anna", needs: ["Figma"] };
  await store.updateTask(id, { title: "Call Anna about the offer", needs: ["Figma", "Gmail"] });
  await actions.updateTaskAction(id, { title: "Please call Anna" }, seen);
  await actions.updateTaskAction(id, { needs: ["Notion"] }, seen);
  expect(await store.getTask(id)).toMatchObject({
    title: "Please call Anna about the offer",
    needs: ["Notion", "Gmail"],
  });
  const site = await project("Site");
  await store.updateTask(id, { areaId: "work", projectId: site });
  await actions.updateTaskAction(id, { areaId: "work" });
  expect(await store.getTask(id)).toMatchObject({ projectId: site });
  await actions.updateTaskAction(id, { areaId: "health" });
  expect(await store.getTask(id)).toMatchObject({ areaId: "health", projectId: null });

  const from = { topic: "Planning", text: "Calls after noon" };
  await actions.savePreferencesAction({ add: [from] });
  const [preference] = await store.listPreferences();
  const change = (text: string) => ({ id: preference!.id, text, from });
  await actions.savePreferencesAction({ change: [change("Calls after noon, never on Friday")] });
  await actions.savePreferencesAction({ change: [change("Short calls after noon")] });
  expect(await store.listPreferences()).toMatchObject([{ text: "Short calls after noon, never on Friday" }]);
  await actions.savePreferencesAction({ remove: [preference!.id] });
  await actions.savePreferencesAction({ change: [change("Calls after two")] });
  expect(await store.listPreferences()).toMatchObject([{ topic: "Planning", text: "Calls after two" }]);

  const workDays = [1, 2, 3, 4, 5];
  await actions.updateSettingsAction({ workDays: [1, 2, 4, 5] }, { workDays });
  await actions.updateSettingsAction({ workDays: [...workDays, 6] }, { workDays });
  expect(await store.getSettings()).toMatchObject({ workDays: [1, 2, 4, 5, 6] });
});

test("what isn't a date is stored nowhere", async () => {
  const { id } = await task("Pay rent", { dueDate: "2026-03-05T10:00", plannedDate: "2026-03-04" });
  const refused: [TaskPatch, string][] = [
    [{ dueDate: "2026-02-30" }, "That isn't a day and time"],
    [{ dueDate: "2026-03-05T24:00" }, "That isn't a day and time"],
    [{ dueDate: "2026-03-05T10:00 sharp" }, "That isn't a day and time"],
    [{ plannedDate: "soon" }, "That isn't a day"],
    [{ plannedTime: "late" }, "That isn't a day and time"],
  ];
  for (const [patch, error] of refused) {
    expect(await actions.updateTaskAction(id, patch)).toEqual({ ok: false, error });
    expect(await actions.createTaskAction({ title: "Other", ...patch })).toEqual({ ok: false, error });
  }
  const event = { title: "Team", start: "friday", end: "2026-03-04T11:00" };
  expect(await actions.createEventAction(event)).toMatchObject({ error: "That isn't a day and time" });
  expect(await store.listTasks()).toMatchObject([{ dueDate: "2026-03-05T10:00", plannedDate: "2026-03-04" }]);
  expect(await store.listEvents()).toEqual([]);

  const site = await project("Site");
  for (const patch of [{ targetDate: "soon" }, { startDate: "2026-02-30" }]) {
    expect(await actions.updateProjectAction(site, patch)).toMatchObject({ error: "That isn't a day" });
  }
  await actions.updateProjectAction(site, { targetDate: "2026-03-05" });
  expect(await store.getProject(site)).toMatchObject({ startDate: todayStr(), targetDate: "2026-03-05" });
});

test("dependencies stay within a project and free of loops", async () => {
  const [a, b, c] = [await task("A"), await task("B"), await task("C")];
  const other = await task("Other", { projectId: await project("Site") });
  expect(await actions.linkTasksAction(a.id, b.id)).toMatchObject({ message: "INB-2 now waits for INB-1" });
  await actions.linkTasksAction(b.id, c.id);
  expect(await actions.linkTasksAction(c.id, a.id)).toEqual({
    ok: false,
    error: "INB-3 already waits for INB-1, so this would make a loop",
  });
  expect(await actions.linkTasksAction(a.id, a.id)).toMatchObject({ error: "A task can't wait for itself" });
  expect(await actions.linkTasksAction(a.id, other.id)).toMatchObject({
    error: `INB-1 and ${other.key} are in different projects. Dependencies stay within one project.`,
  });
  expect(await store.listEdges()).toHaveLength(2);
});

test("moving one occurrence of a weekly activity moves the series", async () => {
  const wednesday = { start: "2026-03-04T10:00", end: "2026-03-04T11:00" };
  await actions.createEventAction({ title: "Team", ...wednesday, recurrence: "weekly" });
  const id = (await store.listEvents())[0]!.id;
  const edit = { title: "Team", start: "2026-03-20T15:00", end: "2026-03-20T16:30", weekly: true };
  expect(await actions.updateEventAction(id, "2026-03-18T10:00", edit)).toMatchObject({ ok: true });
  expect(await store.getEvent(id)).toMatchObject({ start: "2026-03-06T15:00", end: "2026-03-06T16:30" });

  // An agent moves it while the user changes only its name.
  await store.updateEvent(id, { start: "2026-03-06T17:00", end: "2026-03-06T18:00", areaId: "work" });
  const began = { ...edit, areaId: null };
  await actions.updateEventAction(id, edit.start, { ...began, title: "Team tea" }, began);
  const now = { title: "Team tea", start: "2026-03-06T17:00", areaId: "work", recurrence: "weekly" };
  expect(await store.getEvent(id)).toMatchObject(now);
  // Or only how long it takes.
  await actions.updateEventAction(id, edit.start, { ...began, end: "2026-03-20T17:00" }, began);
  expect(await store.getEvent(id)).toMatchObject({ ...now, end: "2026-03-06T19:00" });
  // Or its day, on devices that all show the one before.
  for (const day of ["2026-03-16", "2026-03-18", "2026-03-18"]) {
    const times = { start: `${day}T15:00`, end: `${day}T16:30` };
    await actions.updateEventAction(id, edit.start, { ...began, ...times }, began);
  }
  expect(await store.getEvent(id)).toMatchObject({ ...now, start: "2026-03-04T17:00" });

  const refused: [Partial<typeof edit>, string][] = [
    [{ title: " " }, "Give the activity a title"],
    [{ title: "a".repeat(201) }, "Keep the title under 200 characters"],
    [{ start: "2026-02-30T10:00" }, "That isn't a day and time"],
    [{ end: "2026-03-21T00:30" }, "An activity starts and ends on the same day"],
    [{ end: edit.start }, "The end has to be after the start"],
  ];
  for (const [change, error] of refused) {
    expect(await actions.updateEventAction(id, edit.start, { ...edit, ...change })).toEqual({
      ok: false,
      error,
    });
  }
  expect(await actions.setEventDoneAction(id, "2026-13-01", true)).toMatchObject({
    error: "That isn't a day",
  });

  const night = { start: "2026-03-06T23:30", end: "2026-03-07T00:30" };
  await store.updateEvent(id, night);
  const nextWeek = { start: "2026-03-13T23:30", end: "2026-03-14T00:30" };
  const renamed = { ...nextWeek, title: "Night shift", weekly: true };
  expect(await actions.updateEventAction(id, nextWeek.start, renamed)).toMatchObject({ ok: true });
  expect(await store.getEvent(id)).toMatchObject({ ...night, title: "Night shift" });
  const later = { ...renamed, start: "2026-03-13T23:45" };
  expect(await actions.updateEventAction(id, nextWeek.start, later)).toMatchObject({
    error: "An activity starts and ends on the same day",
  });
});

test("areas and projects keep the order they are given, and only what moves is written", async () => {
  const sorted = async () => (await store.listAreas()).map(({ id, sort }) => `${id} ${sort}`);
  await actions.reorderAreasAction([]);
  expect(await sorted()).toEqual(["work 1", "personal 2", "health 3", "learning 4", "dev 5"]);
  const before = await store.stateVersion();
  await actions.reorderAreasAction(["personal", "gone", "personal", "work"]);
  expect(await store.stateVersion()).toBe(before + 2);
  expect((await sorted()).slice(0, 3)).toEqual(["personal 1", "work 2", "health 3"]);
  const meanwhile = ["work", "personal"];
  await Promise.all([meanwhile, ["personal", "health"]].map((ids) => actions.reorderAreasAction(ids)));
  expect((await sorted()).slice(0, 3)).toEqual(["personal 1", "health 2", "work 3"]);
  // Pages that don't show this order yet, on which one area is moved down, and then two to the front.
  const pages: [shown: string[], moved: string[], then: string][] = [
    [["personal", "work", "health", "learning", "dev"], ["work"], "personal work health learning dev"],
    [["work", "health", "personal", "learning", "dev"], ["health"], "personal work health learning dev"],
    [
      ["dev", "learning", "health", "personal", "work"],
      ["dev", "learning"],
      "dev learning personal work health",
    ],
    [["gone", "work", "learning"], ["work", "gone"], "work dev learning personal health"],
  ];
  for (const [shown, moved, then] of pages) {
    await actions.reorderAreasAction(shown, moved);
    expect((await store.listAreas()).map(({ id }) => id).join(" ")).toBe(then);
  }

  const [one, two] = [await project("One"), await project("Two")];
  expect(await actions.moveProjectsAction([two], "dev", [two, one])).toMatchObject({
    message: "Moved Two to Dev",
  });
  expect((await store.listProjects()).map(({ id, areaId }) => `${areaId}/${id}`)).toEqual([
    "dev/two",
    "work/one",
  ]);
  expect(await actions.moveProjectsAction([one, "gone"], "dev", [])).toMatchObject({ ok: false });
  const three = await project("Three");
  await Promise.all([
    actions.reorderProjectsAction([one, two, three]),
    actions.moveProjectsAction([three], "dev", [two, three, one]),
  ]);
  expect((await store.listProjects()).map(({ id, sort }) => `${id} ${sort}`)).toEqual([
    "one 1",
    "two 2",
    "three 3",
  ]);
  await actions.moveProjectsAction([one], "dev", [three, one, two]);
  await actions.moveProjectsAction([two], "dev", [one, two, three]);
  expect((await store.listProjects()).map(({ id }) => id)).toEqual([three, one, two]);
});

test("a task's place is the one it was sent in, whatever has gone from the list since", async () => {
  const [one, two, three] = [await task("One"), await task("Two"), await task("Three")];
  await actions.reorderTasksAction([three.id, 99, one.id]);
  const places = async () =>
    Object.fromEntries((await store.listTasks()).map(({ id, sortOrder }) => [id, sortOrder]));
  expect(await places()).toEqual({ [three.id]: 1, [one.id]: 3, [two.id]: two.sortOrder });

  const order = [one, two, three].map(({ id }) => id);
  await actions.reorderTasksAction(order);
  const meanwhile = [two, one, three].map(({ id }) => id);
  const last = [one, three, two].map(({ id }) => id);
  const reorder = (ids: number[]) => actions.reorderTasksAction(ids);
  await Promise.all([meanwhile, last].map(reorder));
  expect(await places()).toEqual({ [one.id]: 1, [three.id]: 2, [two.id]: 3 });
  // One that came in from another project may share its place.
  await store.updateTask(two.id, { sortOrder: 1 });
  await Promise.all([meanwhile, last].map(reorder));
  expect(await places()).toEqual({ [one.id]: 1, [three.id]: 2, [two.id]: 3 });
  // The page on which the second one is moved up doesn't show this order yet.
  await actions.reorderTasksAction([three, two, one].map(({ id }) => id));
  await actions.reorderTasksAction(meanwhile, two.id);
  expect(await places()).toEqual({ [two.id]: 1, [three.id]: 2, [one.id]: 3 });
  expect(await actions.reorderTasksAction(["1"] as never)).toMatchObject({ error: "Invalid task order" });
});

test("merging and deleting tell what became of the tasks", async () => {
  const [one, two, three] = [await project("One"), await project("Two"), await project("Three")];
  await task("In one", { projectId: one });
  expect(await actions.mergeProjectsAction([two], two)).toMatchObject({
    error: "Pick another project to merge into this one",
  });
  expect(await actions.mergeProjectsAction([one, one, two], three)).toMatchObject({
    message: "Merged 2 projects into Three",
  });
  expect(await actions.deleteAreaAction("health")).toMatchObject({ message: "Deleted Health" });
  expect(await actions.deleteAreaAction("work")).toMatchObject({
    message: "Deleted Work. Its tasks moved to the Inbox.",
  });
  expect(await store.listTasks({ areaId: null, projectId: null })).toHaveLength(1);
});

test("one project follows another", async () => {
  const [one, two, three] = [await project("One"), await project("Two"), await project("Three")];
  await actions.updateProjectAction(two, { afterProjectId: one });
  await actions.setNextProjectAction(one, three);
  const after = async () => (await store.listProjects()).map(({ afterProjectId }) => afterProjectId);
  expect(await after()).toEqual([null, null, one]);
  await actions.setNextProjectAction(one, null);
  expect(await after()).toEqual([null, null, null]);
  expect(await actions.setNextProjectAction(one, one)).toMatchObject({ ok: false });
});

test("settings that make no sense are refused whole", async () => {
  const before = await store.getSettings();
  for (const workStart of ["", "9:00", "24:00"]) {
    expect(await actions.updateSettingsAction({ workStart, workEnd: "18:00" })).toEqual({
      ok: false,
      error: "Enter a time like 09:00.",
    });
  }
  expect(await actions.updateSettingsAction({ workDays: [0] })).toMatchObject({
    error: "Pick the work days.",
  });
  expect(await store.getSettings()).toEqual(before);
  expect(await actions.updateSettingsAction({ workDays: [] })).toMatchObject({ ok: true });
  expect((await store.getSettings()).workDays).toEqual([]);
});

test("starting over and putting back refuse what they don't know", async () => {
  const { id } = await task("Kept");
  expect(await actions.resetDataAction("all" as "empty")).toEqual({
    ok: false,
    error: "Pick the sample data or an empty start.",
  });
  for (const id of [7 as unknown as string, "ombrisk.db", "ombrisk-before-empty-20260101-120000.db"]) {
    expect(await actions.restoreCopyAction(id)).toMatchObject({ error: "That copy isn't there any more." });
  }
  expect(await actions.deleteCopyAction("ombrisk.db")).toMatchObject({ ok: false });
  expect(await store.listTasks()).toHaveLength(1);

  const asked = await askForFolder({ kind: "task", id: String(id) }, "/", "agent");
  await actions.resetDataAction("empty");
  expect((await task("With its number")).id).toBe(id);
  expect(await actions.approveLaunchAction((asked as FolderApproval).id)).toMatchObject({ ok: false });
});
