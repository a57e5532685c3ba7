import { tmpdir } from "node:os";
import { beforeEach, expect, test } from "vitest";
import { freshStart } from "../store/fresh-start.testing.ts";
import {
  areaFolder,
  bringBackForCopy,
  forgetAll,
  forgetArea,
  forgetProject,
  forgetTask,
  keepForCopy,
  keepOnlyCopies,
  projectFolder,
  projectServers,
  setAreaFolder,
  setProjectFolder,
  setProjectServers,
  setTaskFolder,
  taskFolder,
} from "./bindings.ts";
import { deviceChanges, deviceConfig } from "./config.ts";

let folder = "";
beforeEach(() => {
  folder = freshStart();
});

const writes = (work: () => unknown) => {
  const before = deviceChanges();
  work();
  return deviceChanges() !== before;
};

test("folders are bound to projects, areas and tasks, and forgotten with them", () => {
  expect(writes(() => expect(setProjectFolder("shop", "shop")).toContain("Use an absolute path"))).toBe(
    false,
  );
  expect(projectFolder("constructor")).toBeNull();

  expect(setProjectFolder("shop", folder)).toBeNull();
  expect(writes(() => setProjectFolder("shop", folder))).toBe(true);
  setAreaFolder("work", folder);
  expect(writes(() => setAreaFolder("work", folder))).toBe(false);
  setTaskFolder("local", 7, folder);
  expect(taskFolder("cloud", 7)).toBeNull();
  setTaskFolder("cloud", 7, tmpdir());
  expect(deviceConfig().taskFolders).toEqual({ "local:7": folder, "7": tmpdir() });

  setProjectServers("shop", ["b", "a", "a", "no blanks"]);
  expect(projectServers("shop")).toEqual(["a", "b"]);
  setProjectServers("shop", []);
  expect(projectServers("shop")).toEqual([]);

  forgetProject("shop");
  forgetArea("work");
  forgetTask("local", 7);
  expect(deviceConfig()).toMatchObject({
    folders: {},
    areaFolders: {},
    servers: {},
    taskFolders: { "7": tmpdir() },
  });
  const again = () => [forgetProject("shop"), forgetArea("work"), forgetTask("local", 7)];
  expect(writes(again)).toBe(false);
});

test("a copy of the local plan brings its folders back, over those bound since", () => {
  for (const id of ["shop", "other"]) setProjectFolder(id, folder);
  setAreaFolder("work", folder);
  setProjectServers("shop", ["a"]);
  setTaskFolder("local", 1, folder);
  setTaskFolder("cloud", 1, folder);
  keepForCopy("one.db", ["shop"], ["work"]);
  keepForCopy("two.db", [], []);

  forgetAll("local", ["shop"], ["work"]);
  expect(deviceConfig()).toMatchObject({ folders: { other: folder }, areaFolders: {}, servers: {} });
  expect(deviceConfig().taskFolders).toEqual({ "1": folder });
  setProjectFolder("shop", tmpdir());

  bringBackForCopy("one.db");
  expect(projectFolder("shop")).toBe(folder);
  expect(areaFolder("work")).toBe(folder);
  expect(projectServers("shop")).toEqual(["a"]);
  expect(deviceConfig().taskFolders).toEqual({ "local:1": folder, "1": folder });

  forgetAll("cloud", [], []);
  expect(deviceConfig().taskFolders).toEqual({ "local:1": folder });
  expect(writes(() => keepOnlyCopies(["one.db", "two.db"]))).toBe(false);
  keepOnlyCopies(["two.db"]);
  expect(Object.keys(deviceConfig().copies ?? {})).toEqual(["two.db"]);
});
