import { expect, test } from "vitest";
import { folderName, isWithin, shortFolder, taskWorkspace } from "./folders.ts";

test("paths of Windows and of other systems are shortened, named and compared", () => {
  expect(
    ["C:\\work\\clients\\acme\\site", "D:\\src\\app", "D:\\src\\app\\web\\", "/a/b/c"].map(shortFolder),
  ).toEqual(["…\\acme\\site", "D:\\src\\app", "…\\app\\web", "…/b/c"]);
  expect(["D:\\src\\app\\", "/home/ann/shop", "/"].map(folderName)).toEqual(["app", "shop", "/"]);
  expect([taskWorkspace("D:\\data", "TSK-12"), taskWorkspace("/data", "TSK-12")]).toEqual([
    "D:\\data\\tsk-12",
    "/data/tsk-12",
  ]);
  const ours = (path: string | null) => isWithin("D:\\data\\workspaces", path);
  expect([ours("D:\\Data\\Workspaces\\"), ours("d:\\data\\workspaces\\tsk-12")]).toEqual([true, true]);
  expect([ours("D:\\data\\workspaces-old"), ours(null), isWithin(undefined, "D:\\data")]).toEqual([
    false,
    false,
    false,
  ]);
});
