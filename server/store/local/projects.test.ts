import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { projectFolder } from "../../device/config.ts";
import { freshStart } from "../fresh-start.testing.ts";
import {
  createProject,
  deleteProject,
  getProject,
  listProjects,
  mergeProject,
  updateProject,
} from "./projects.ts";
import { createTask, getTask, listTasks } from "./tasks.ts";

let folder: string;
beforeEach(() => {
  folder = freshStart();
});

const created = (name: string, areaId = "dev") => createProject({ name, areaId }).id;

function workingCopy(remote: string): string {
  const path = join(folder, "code");
  mkdirSync(join(path, ".git"), { recursive: true });
  writeFileSync(join(path, ".git", "config"), `[remote "origin"]\n\turl = ${remote}\n`);
  return path;
}

test("a project knows the repository of its folder, also without the folder", () => {
  const code = workingCopy("git@github.com:me/site.git");
  const { id } = createProject({ name: "Site", areaId: "dev", folder: code });
  expect(getProject(id)).toMatchObject({ folder: code, repo: "github.com/me/site", sort: 1 });
  updateProject(id, { folder: null });
  expect(getProject(id)).toMatchObject({ folder: null, repo: "github.com/me/site" });
  expect(createProject({ name: "Site", areaId: "work", folder: "gone" })).toMatchObject({
    id: "site-2",
    folder: null,
    sort: 2,
  });
});

test("a change that can't be used is refused", () => {
  const id = created("Site");
  expect(() => updateProject(id, { folder: "/no/such/folder", name: "New" })).toThrow(
    "Can't use the folder /no/such/folder: That folder doesn't exist.",
  );
  expect(() => updateProject(id, { codexEnv: "é", name: "New" })).toThrow(
    "Use the environment's label or id",
  );
  expect(() => updateProject(id, { areaId: "nowhere", name: "New" })).toThrow("FOREIGN KEY");
  expect(getProject(id)).toMatchObject({ name: "Site", areaId: "dev", codexEnv: null });
  updateProject(id, { codexEnv: " site " });
  expect(getProject(id)!.codexEnv).toBe("site");
  updateProject(id, { codexEnv: "  " });
  expect(getProject(id)!.codexEnv).toBeNull();
});

test("deleting a project leaves its tasks in their area", () => {
  const [id, next] = [created("First"), created("Next")];
  updateProject(next, { afterProjectId: id });
  const task = createTask({ title: "Task", projectId: id, relatedProjectId: id });
  deleteProject(id);
  expect(getTask(task.id)).toMatchObject({ areaId: "dev", projectId: null, relatedProjectId: null });
  expect(listProjects()).toMatchObject([{ id: next, afterProjectId: null }]);
});

test("a merged project's tasks follow those of the other one", () => {
  const from = createProject({ name: "From", areaId: "work", agent: "codex", folder }).id;
  const into = created("Into");
  for (const projectId of [from, from, into, into, into]) createTask({ title: projectId, projectId });
  const related = createTask({ title: "Related", relatedProjectId: from });
  mergeProject(from, into);
  expect(listTasks({ projectId: into }).map((task) => [task.title, task.sortOrder, task.areaId])).toEqual([
    ["into", 1, "dev"],
    ["into", 2, "dev"],
    ["into", 3, "dev"],
    ["from", 4, "dev"],
    ["from", 5, "dev"],
  ]);
  expect(getTask(related.id)!.relatedProjectId).toBe(into);
  expect(listProjects()).toMatchObject([{ id: into, agent: "codex" }]);
  expect(projectFolder(from)).toBe(folder);
});

test("a merge never lets a project wait for itself", () => {
  const [from, between, into, other] = ["From", "Between", "Into", "Other"].map((name) => created(name));
  updateProject(between!, { afterProjectId: from });
  updateProject(into!, { afterProjectId: between });
  updateProject(other!, { afterProjectId: from });
  mergeProject(from!, into!);
  const after = Object.fromEntries(listProjects().map((project) => [project.id, project.afterProjectId]));
  expect(after).toEqual({ between: "into", into: null, other: "into" });
});
