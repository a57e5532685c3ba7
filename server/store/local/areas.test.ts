import { beforeEach, expect, test } from "vitest";
import { areaFolder, projectFolder, setAreaFolder } from "../../device/config.ts";
import { freshStart } from "../fresh-start.testing.ts";
import { areaPicture, createArea, deleteArea, listAreas, setAreaRepo, updateArea } from "./areas.ts";
import { db } from "./db.ts";
import { createProject, getProject, listProjects, updateProject } from "./projects.ts";
import { createTask, getTask, updateTask } from "./tasks.ts";

let folder: string;
beforeEach(() => {
  folder = freshStart();
});

const areaOf = (id: string) => listAreas().find((area) => area.id === id)!;

/** A PNG of one pixel. */
const PICTURE =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

test("areas of one name get ids and keys of their own", () => {
  const made = ["Work", "Łąka", "!!!", "!!!"].map((name) => createArea({ name, color: "#6A8DC3" }));
  expect(made.map((area) => area.id)).toEqual(["work-2", "ka", "area", "area-2"]);
  expect(new Set(listAreas().map((area) => area.key)).size).toBe(9);
  expect(made.map((area) => area.sort)).toEqual([5, 6, 7, 8]);
});

test("an area keeps its key when it is given its own name again, and gets another with another name", () => {
  updateArea("personal", { name: " Personal ", color: "#123456" });
  expect(areaOf("personal")).toMatchObject({ name: "Personal", key: "PER", color: "#123456" });
  updateArea("personal", { name: "  ", sort: 9 });
  expect(areaOf("personal")).toMatchObject({ name: "Personal", key: "PER", sort: 9 });
  updateArea("personal", { name: "Garden" });
  expect(areaOf("personal").key).toMatch(/^G/);
});

test("an area has an icon or a picture, never both", () => {
  updateArea("work", { icon: "house" });
  expect(areaOf("work")).toMatchObject({ icon: "house", picture: null });
  updateArea("work", { picture: PICTURE });
  expect(areaOf("work")).toMatchObject({ icon: null, picture: expect.stringMatching(/^[0-9a-f]{16}$/) });
  expect(areaPicture("work")).toBe(PICTURE);
  updateArea("work", { icon: "house", picture: PICTURE });
  expect(areaOf("work")).toMatchObject({ icon: "house", picture: null });
  updateArea("work", { icon: "no such icon", picture: "no picture" });
  expect(areaOf("work")).toMatchObject({ icon: null, picture: null });
  expect(areaPicture("nowhere")).toBeNull();
});

test("a repository is only written when it is one", () => {
  setAreaRepo("work", "github.com/me/plan");
  setAreaRepo("work", "C:\\plan");
  expect(areaOf("work").repo).toBe("github.com/me/plan");
});

test("deleting an area sends its tasks to the inbox and cuts every tie to it", () => {
  const inside = createProject({ name: "Inside", areaId: "dev", folder }).id;
  const outside = createProject({ name: "Outside", areaId: "work" }).id;
  updateProject(outside, { afterProjectId: inside });
  setAreaFolder("dev", folder);
  const moved = createTask({ title: "In its project", projectId: inside, areaId: "work" });
  const related = createTask({ title: "Related", areaId: "work", relatedProjectId: inside });
  const event = { title: "Review", area_id: "dev", start_at: "2026-03-05T10:00", end_at: "2026-03-05T11:00" };
  db().insert("events", event);
  updateTask(related.id, { title: "Still related" });

  deleteArea("dev");
  expect(getTask(moved.id)).toMatchObject({ key: "WRK-1", areaId: null, projectId: null });
  expect(getTask(related.id)).toMatchObject({ areaId: "work", relatedProjectId: null });
  expect(listProjects().map((project) => project.id)).toEqual([outside]);
  expect(getProject(outside)!.afterProjectId).toBeNull();
  expect(db().one("SELECT area_id FROM events")).toEqual({ area_id: null });
  expect([areaFolder("dev"), projectFolder(inside)]).toEqual([null, null]);
});
