import { expect, test } from "vitest";
import { parseQuickAdd } from "../../server/domain/parse.ts";
import { projectOf } from "../../server/domain/records.testing.ts";
import { createTranslator } from "../../server/domain/translate.ts";
import type { AddDefaults } from "../shell/events.ts";
import {
  activityOf,
  type Choices,
  defaultsOfPage,
  newDraft,
  piecesOf,
  projectNamed,
  summaryOf,
  takenBack,
  taskOf,
  type Values,
  valuesOf,
} from "./quick-add-values.ts";
import { inArea } from "./task-fields.ts";

const NOW = new Date("2025-03-12T09:20"); // Wednesday
const PROJECTS = [
  projectOf("site", { name: "Website relaunch", areaId: "work", agent: "human" }),
  projectOf("move", { name: "Apartment move", areaId: "home" }),
];

function read(line: string, defaults: AddDefaults = {}, choices: Choices = {}, doneWhen = "") {
  const isProject = (word: string) => projectNamed(word, PROJECTS) !== undefined;
  const parsed = parseQuickAdd(line, NOW, isProject, takenBack(choices));
  return valuesOf({ ...newDraft(defaults), line, typedAt: +NOW, choices, doneWhen }, parsed, PROJECTS);
}

test("a choice beats the typed line, which beats what the dialog was opened with", () => {
  const onHome: AddDefaults = { projectId: "move", plannedDate: "2025-03-14", relatedProjectId: "site" };
  const renamed = [projectOf("site", { name: "Relaunch" }), projectOf("site-2", { name: "Site" })];
  expect(projectNamed("site", renamed)?.id).toBe("site-2");
  const cases: [Values, Record<string, unknown>][] = [
    [read("Call 10:00", onHome), { title: "Call", dueDate: "2025-03-14T10:00", projectId: "move" }],
    [read("Call 10:00"), { dueDate: "2025-03-12T10:00", plannedDate: null, projectId: null, areaId: null }],
    [read("Report by midnight", { plannedDate: "2025-03-12" }), { dueDate: "2025-03-13T00:00" }],
    [read("Call at 1am", { plannedDate: "2025-03-12" }), { dueDate: "2025-03-13T01:00" }],
    [read("Report by midnight", { plannedDate: "2025-03-14" }), { dueDate: "2025-03-15T00:00" }],
    [read("Raport o północy", { plannedDate: "2025-03-14" }), { dueDate: "2025-03-15T00:00" }],
    [read("Call 0:00", { plannedDate: "2025-03-14" }), { dueDate: "2025-03-14T00:00" }],
    [read("Fix @web !1", onHome), { title: "Fix", priority: 1, projectId: "site", areaId: "work" }],
    [read("Fix @web", onHome, { projectId: null }), { projectId: null, relatedProjectId: "site" }],
    [read("Fix", onHome), { relatedProjectId: null }],
    [read("Fix friday", {}, { due: null, priority: 4 }), { dueDate: null, priority: 4 }],
    [read("#a !1"), { title: "#a !1", labels: ["a"], priority: 1 }],
    [read("Lunch with @anna @move"), { title: "Lunch with @anna", projectId: "move" }],
    [read("Water the plants every week"), { title: "Water the plants", repeat: "week", estimateMin: null }],
    [read("Weekly review", {}, { weekly: false }), { title: "Weekly review", repeat: null }],
    [read("", {}, {}, "- One\n\n 2) Two\n-3 degrees\n* "), { doneWhen: ["One", "Two", "-3 degrees"] }],
  ];
  for (const [values, task] of cases) expect(taskOf(values, ""), values.title).toMatchObject(task);
});

test("of projects with one name the nearest to the page is meant, of others the first that begins so", () => {
  const projects = [
    projectOf("api", { name: "Api", areaId: "work" }),
    projectOf("api-2", { name: "API", areaId: "home" }),
    projectOf("api-3", { name: "API", areaId: "home" }),
    projectOf("garden", { name: "Garden", areaId: "home" }),
  ];
  const cases: [line: string, here: AddDefaults, meant: string][] = [
    ["Fix @api", {}, "api"],
    ["Fix @api", { projectId: "api-3" }, "api-3"],
    ["Fix @api", { projectId: "garden" }, "api-2"],
    ["Fix @api", { areaId: "home" }, "api-2"],
    ["Fix @ap", { projectId: "api-3" }, "api"],
  ];
  for (const [line, here, meant] of cases) {
    const { project } = valuesOf({ ...newDraft(here), line }, parseQuickAdd(line, NOW), projects);
    expect(project?.id).toBe(meant);
  }
});

test("a task goes to its project's agent, and nowhere when the user does it alone", () => {
  const elsewhere: AddDefaults = { runIn: "cloud", deviceId: "atlas" };
  expect(taskOf(read("Fix", elsewhere), "")).toMatchObject({
    agent: null,
    runIn: "cloud",
    deviceId: "atlas",
  });
  expect(taskOf(read("Fix @site", elsewhere), "")).toMatchObject({
    agent: null,
    runIn: null,
    deviceId: null,
  });
  expect(read("Fix @site", {}, { agent: "codex" }).agent).toBe("codex");
});

test("a chosen area leaves a project of another one, and one that is typed later", () => {
  expect(read("Fix @site", {}, inArea("home", PROJECTS[0]))).toMatchObject({
    areaId: "home",
    project: undefined,
  });
  expect(read("Fix @site", {}, inArea("work", PROJECTS[0]))).toMatchObject({ project: { id: "site" } });
  expect(read("Fix @site", {}, inArea("work", undefined)).project).toBeUndefined();
});

test("an activity starts on its typed day and hour, else on the planned day, else now", () => {
  const planned: AddDefaults = { mode: "activity", plannedDate: "2025-03-14" };
  const activity: AddDefaults = { mode: "activity" };
  const cases: [Values, string, string][] = [
    [read("Gym", activity), "2025-03-12T09:20", "2025-03-12T10:20"],
    [read("Gym friday", activity), "2025-03-14T10:00", "2025-03-14T11:00"],
    [read("Gym for 0 min", activity), "2025-03-12T09:20", "2025-03-12T10:20"],
    [read("Gym thursday", planned), "2025-03-13T10:00", "2025-03-13T11:00"],
    [read("Gym friday 07:00 for 2h", activity), "2025-03-14T07:00", "2025-03-14T09:00"],
    [read("Gym", planned), "2025-03-14T10:00", "2025-03-14T11:00"],
    [read("Gym", { ...planned, start: "2025-03-14T18:15" }), "2025-03-14T18:15", "2025-03-14T19:15"],
    [read("Gym", { ...planned, start: "2025-03-13T18:15" }), "2025-03-14T10:00", "2025-03-14T11:00"],
    [read("Gym 07:00", activity, { due: "2025-03-15T08:00" }), "2025-03-15T08:00", "2025-03-15T09:00"],
    [read("Gym 07:00", activity, { due: "2025-03-15" }), "2025-03-15T07:00", "2025-03-15T08:00"],
    [read("Party midnight", activity, { due: "2025-03-15" }), "2025-03-16T00:00", "2025-03-16T01:00"],
    [read("Gym at 23:30", activity, { duration: 60 }), "2025-03-12T23:30", "2025-03-13T00:30"],
  ];
  for (const [values, start, end] of cases) expect(activityOf(values, NOW)).toMatchObject({ start, end });
});

test("the strip says what will be created", () => {
  const t = createTranslator("en");
  const line = "Send invoice friday 10:00 !high #finance #acme @site for 30m every week";
  expect(summaryOf("task", read(line), t)).toBe(
    "due Fri 14 Mar at 10:00, high priority, label finance, acme, in Website relaunch, about 30 min, repeats weekly",
  );
  expect(summaryOf("activity", read(line, { mode: "activity" }), t)).toBe(
    "Fri 14 Mar, 10:00, 30 min, repeats weekly",
  );
  expect(summaryOf("activity", read("Gym", { mode: "activity" }), t)).toBe("Starts now, 60 min");
  expect(summaryOf("task", read("Call mom"), t)).toBe("");
});

test("a page gives its project or area, else the project that its view shows", () => {
  const on = (path: string, shown: string | null = null) =>
    defaultsOfPage(path, [{ id: "home" }], PROJECTS, shown);
  expect(on("/project/site", "move")).toEqual({ projectId: "site" });
  expect(on("/area/home/todos")).toEqual({ areaId: "home" });
  expect(on("/roadmap", "move")).toEqual({ projectId: "move" });
  expect(on("/project/gone", "gone")).toEqual({});
});

test("the line comes in pieces that make it up again", () => {
  const line = "Call friday !1";
  const pieces = piecesOf(line, parseQuickAdd(line, NOW).tokens);
  expect(pieces.map(({ text, kind }) => [text, kind])).toEqual([
    ["Call ", undefined],
    ["friday", "date"],
    [" ", undefined],
    ["!1", "priority"],
  ]);
});
