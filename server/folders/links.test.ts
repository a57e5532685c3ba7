/*
 * Checks linking against real directories on disk and the store, which `freshStart` sets up anew
 * before each test. Folders become repositories through a written `.git/config`, so no git command
 * runs. The tests then read back the project, area or device config that the linking changed.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { setProjectFolder } from "../device/bindings.ts";
import { deviceConfig } from "../device/config.ts";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { linkFolder, linkProjects, linkWorkspace } from "./links.ts";

let base: string;
beforeEach(() => {
  base = freshStart();
});

/**
 * With the default address, `clone("shop")` yields the identity `example.com/ann/shop`, without
 * the scheme. Another `url` would let two folders share a repository.
 */
function clone(name: string, url = `https://example.com/ann/${name}`): string {
  mkdirSync(join(base, name, ".git"), { recursive: true });
  writeFileSync(join(base, name, ".git/config"), `[remote "origin"]\nurl = ${url}`);
  return join(base, name);
}

const newProject = (name: string) => store.createProject({ name, areaId: "work" });
const projectOf = (id: string) => store.getProject(id).then((project) => project!);

test("a project gets its folder here and is no longer bound to another computer", async () => {
  const project = await newProject("Shop");
  const updated = vi.spyOn(store, "updateProject");
  // Only the copy passed in is bound to `another`; the stored project isn't. The test therefore
  // watches the update that unbinds it, which has to come after the one that sets the folder.
  await linkFolder({ ...project, deviceId: "another" }, clone("shop"));
  expect(await projectOf("shop")).toMatchObject({ folder: join(base, "shop"), repo: "example.com/ann/shop" });
  expect(updated).toHaveBeenLastCalledWith("shop", { deviceId: null });
  await expect(linkFolder(project, join(base, "gone"))).rejects.toThrow(
    `Can't use the folder ${join(base, "gone")}: That folder doesn't exist.`,
  );
});

test("an area gets its workspace, with the repository it lies in", async () => {
  const area = (await store.listAreas()).find(({ id }) => id === "work")!;
  // A refused workspace is answered as text, whereas `linkFolder` rejects.
  expect(await linkWorkspace(area, "here")).toMatch(/^Use an absolute path/);
  expect(await linkWorkspace(area, clone("space"))).toBeNull();
  expect((await store.listAreas()).find(({ id }) => id === "work")).toMatchObject({
    folder: join(base, "space"),
    repo: "example.com/ann/space",
  });
});

test("the folder of a project that is gone passes to the one project with its repository", async () => {
  const uuid = "0b6f3c1e-8e0a-4a77-9c55-3f1b2d4e5f60";
  // Just `old` can pass on: `new` alone has its repository. Two projects wait for `twice`, `plain`
  // has no repository to compare, and the UUID belongs to the other store's kind of id, so `Sky`
  // doesn't get that folder.
  const folders = { old: clone("shop"), twice: clone("twice"), plain: base, [uuid]: clone("clouds") };
  for (const [id, folder] of Object.entries(folders)) setProjectFolder(id, folder);
  for (const [name, repo] of Object.entries({ New: "shop", One: "twice", Two: "twice", Sky: "clouds" })) {
    await store.setProjectRepo((await newProject(name)).id, `example.com/ann/${repo}`);
  }
  await linkProjects();
  expect(deviceConfig().folders).toEqual({
    new: folders.old,
    twice: folders.twice,
    plain: base,
    [uuid]: folders[uuid],
  });
});

test("a linked folder that became a repository gives its project that identity", async () => {
  mkdirSync(join(base, "shop"));
  const project = await newProject("Shop");
  await store.updateProject(project.id, { folder: join(base, "shop") });
  await linkProjects();
  expect((await projectOf("shop")).repo).toBeNull();
  // Adds `.git` to the folder that is already linked.
  clone("shop");
  await linkProjects();
  expect((await projectOf("shop")).repo).toBe("example.com/ann/shop");
});
