import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { deviceConfig } from "../../device/config.ts";
import { createTranslator } from "../../domain/translate.ts";
import { store } from "../../store/facade.ts";
import { freshStart } from "../../store/fresh-start.testing.ts";
import {
  dismissLinkOfferAction,
  importProjectsAction,
  linkFoundAction,
  linkFoundFolderAction,
  setAreaFolderAction,
} from "./folders.ts";

vi.mock("../translation.ts", () => ({ getTranslation: async () => createTranslator("en") }));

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

test("an import says what it added and linked, and what it had to leave", async () => {
  const base = freshStart();
  const at = (name: string) => join(base, name);
  for (const name of ["acme", "acme/api", "acme/web", "shop", "notes", "lab"]) mkdirSync(at(name));
  await store.createProject({ name: "Shop", areaId: "work" });

  const inAcme = (name: string) => ({ folder: at(`acme/${name}`), name, area: at("acme") });
  const shop = { folder: at("shop"), name: "shop", projectId: "shop" };
  const gone = { folder: at("gone"), name: "Gone" };
  const acme = { folder: at("acme"), name: "Acme" };
  expect(
    await importProjectsAction([inAcme("api"), inAcme("web"), shop, gone], "work", [acme]),
  ).toMatchObject({
    message: "Added the area Acme, added 2 projects, linked Shop to its folder here. Skipped Gone.",
  });
  expect(await store.getProject("api")).toMatchObject({ areaId: "acme", folder: at("acme/api") });
  expect(deviceConfig().importOffered).toBe(true);

  // What lies in an area that can't be had goes to the chosen one, if there is one.
  const lost = { folder: at("notes"), name: "Notes", area: at("gone") };
  expect(await importProjectsAction([lost], "nowhere")).toEqual({
    ok: false,
    error: "Pick an area for the projects",
  });
  const lab = { folder: at("lab"), areaId: "work" };
  expect(await importProjectsAction([lost], "personal", [lab])).toMatchObject({
    message: "Added Notes, set the workspace of Work",
  });
  expect(await importProjectsAction([gone], "work")).toMatchObject({ error: "Couldn't add Gone" });
  expect(await importProjectsAction([], "work")).toMatchObject({
    error: "Pick a project or an area to add",
  });
});

test("folders found for projects and areas are linked together, and what was answered isn't offered again", async () => {
  const base = freshStart();
  for (const name of ["shop", "work"]) mkdirSync(join(base, name));
  for (const name of ["Shop", "Gone"]) await store.createProject({ name, areaId: "work" });
  const shop = { kind: "project", id: "shop", folder: join(base, "shop") } as const;
  const gone = { kind: "project", id: "gone", folder: join(base, "gone") } as const;
  const work = { kind: "area", id: "work", folder: join(base, "work") } as const;
  expect(await linkFoundAction([shop, gone, work])).toMatchObject({
    message: "Linked 2 folders on this computer. Skipped Gone",
  });
  expect(await store.getProject("shop")).toMatchObject({ folder: shop.folder });
  expect(await linkFoundAction([shop])).toMatchObject({ ok: false, error: "Couldn't link Shop" });
  expect(await linkFoundAction([work])).toMatchObject({ ok: false, error: "Nothing to link" });

  await dismissLinkOfferAction(Array.from({ length: 300 }, (_, at) => `a${at}>b`));
  await dismissLinkOfferAction(Array.from({ length: 300 }, (_, at) => `c${at}>d`));
  await dismissLinkOfferAction(Array.from({ length: 99 }, (_, at) => `e${at}>f`));
  const seen = deviceConfig().linkOfferSeen;
  expect([seen.length, seen[0], seen.at(-1)]).toEqual([500, `work>${work.folder}`, "e98>f"]);
});
