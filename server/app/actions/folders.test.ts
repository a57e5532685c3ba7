import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { store } from "../../store/facade.ts";
import { freshStart } from "../../store/fresh-start.testing.ts";
import { linkFoundFolderAction, setAreaFolderAction } from "./folders.ts";

test("an area gets a workspace and a project a folder, unless no agent could work there", async () => {
  const folder = join(freshStart(), "shop");
  mkdirSync(folder);
  await store.createProject({ name: "Shop", areaId: "work" });
  const workspace = async () => (await store.listAreas()).find(({ id }) => id === "work")?.folder;

  expect(await setAreaFolderAction("work", "/nowhere")).toMatchObject({
    ok: false,
    error: "That folder doesn't exist.",
  });
  expect(await setAreaFolderAction("work", ` ${folder} `)).toMatchObject({ message: "Workspace saved" });
  expect(await workspace()).toBe(folder);
  expect(await setAreaFolderAction("work", "  ")).toMatchObject({ message: "Workspace saved" });
  expect(await workspace()).toBeNull();

  expect(await linkFoundFolderAction("shop", "/nowhere")).toEqual({
    ok: false,
    error: "Can't use /nowhere: That folder doesn't exist.",
  });
  expect(await linkFoundFolderAction("shop", folder)).toMatchObject({
    message: `Shop works in ${folder} on this computer`,
  });
  expect(await store.getProject("shop")).toMatchObject({ folder });
});
