/*
 * Runs the import of chosen folders against a fresh store and real folders, and checks whether
 * each choice is created, linked to an existing record or skipped. The choices of one call are
 * worked through as a list, so what an earlier one has taken affects the later ones. The order of
 * the entries is therefore part of each test.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { keyOf } from "../device/folders.ts";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { importAreas, importProjects } from "./import.ts";

let base: string;
beforeEach(() => {
  base = freshStart();
  for (const name of ["one", "two", "three", "four"]) mkdirSync(join(base, name));
});
const at = (name: string) => join(base, name);
const names = (all: { name: string }[]) => all.map(({ name }) => name);

test("chosen folders become projects or those of existing ones, and what can't be added is told by name", async () => {
  const [shop, blog] = await Promise.all(
    ["Shop", "Blog"].map((name) => store.createProject({ name, areaId: "work" })),
  );
  // Blog has a folder from the start. So it can't take "three" below, and "four" can't become a
  // new project.
  await store.updateProject(blog!.id, { folder: at("four") });
  // "ONE" is the folder one again where case doesn't count, and a missing folder elsewhere, so it
  // is skipped either way. The folder "three" is refused three times and still free for "Last".
  const outcome = await importProjects(
    [
      { folder: ` ${at("one")} `, name: " Site ", agent: "codex" },
      { folder: `${at("ONE")}/`, name: "Again" },
      { folder: at("two"), name: "", projectId: "shop" },
      { folder: at("three"), name: "second folder", projectId: "shop" },
      { folder: at("three"), name: "Blog", projectId: "blog" },
      { folder: at("four"), name: "" },
      { folder: at("three"), name: "Nowhere", area: "none" },
      { folder: at("gone"), name: "Gone" },
      { folder: at("three"), name: "Last" },
    ],
    ({ area }) => (area ? null : "personal"),
  );
  expect(names(outcome.created)).toEqual(["Site", "Last"]);
  expect(names(outcome.linked)).toEqual(["Shop"]);
  // A skipped choice is told by the existing project's name if it has one, as with "Shop" for
  // "second folder", and by its path if it has no name at all.
  expect(outcome.skipped).toEqual(["Again", "Shop", "Blog", at("four"), "Nowhere", "Gone"]);
  expect(await store.getProject("site")).toMatchObject({
    folder: at("one"),
    areaId: "personal",
    agent: "codex",
  });
  expect((await store.getProject(shop!.id))!.folder).toBe(at("two"));
});

test("chosen folders become areas of different colours or the workspaces of existing ones", async () => {
  const outcome = await importAreas([
    { folder: at("one"), name: "Clients" },
    { folder: at("two"), name: "Lab" },
    { folder: at("three"), areaId: "work", name: "ignored" },
    { folder: at("four"), areaId: "work" },
    { folder: at("gone"), areaId: "work" },
    { folder: at("one"), areaId: "gone", name: "Lost" },
    { folder: at("one"), name: " " },
    { folder: 7 },
  ]);
  // The folder "four" leads to the area "work" in areaOf, although that area keeps "three" as its
  // own folder. A blank name is told by the path, and an entry whose folder is no text as "an
  // area".
  expect(outcome).toEqual({
    created: ["Clients", "Lab"],
    linked: ["Work"],
    skipped: ["Work", "Lost", at("one"), "an area"],
    areaOf: new Map([
      [keyOf(at("one")), "clients"],
      [keyOf(at("two")), "lab"],
      [keyOf(at("three")), "work"],
      [keyOf(at("four")), "work"],
    ]),
  });
  const areas = await store.listAreas();
  // No two areas share a colour, counting those that were there before the import.
  expect(new Set(areas.map(({ color }) => color)).size).toBe(areas.length);
  expect(areas.find(({ id }) => id === "work")!.folder).toBe(at("three"));

  // Choosing the same folder again, here with a slash at the end, creates nothing but still tells
  // which area it belongs to.
  const again = await importAreas([{ folder: `${at("one")}/`, name: "Clients" }]);
  expect([again.created, again.areaOf.get(keyOf(at("one")))]).toEqual([[], "clients"]);
});
