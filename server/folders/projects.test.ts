import { beforeEach, expect, test } from "vitest";
import { projectFolder } from "../device/bindings.ts";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { mergeProjects } from "./projects.ts";

let folder: string;
beforeEach(() => {
  folder = freshStart();
});

test("a project without a folder here takes over that of the one merged into it, and keeps its own", async () => {
  const made = ["One", "Two", "Three"].map((name) => store.createProject({ name, areaId: "work", folder }));
  const [one, two, three] = (await Promise.all(made)).map(({ id }) => id) as [string, string, string];
  const into = await store.createProject({ name: "Into", areaId: "work" });
  await mergeProjects([one], into.id);
  expect([one, into.id].map(projectFolder)).toEqual([null, folder]);

  await store.updateProject(three, { folder: `${folder}/..` });
  await mergeProjects([three, two], into.id);
  expect([two, three, into.id].map(projectFolder)).toEqual([null, null, folder]);
});
