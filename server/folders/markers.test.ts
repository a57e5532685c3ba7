/*
 * Runs the marker functions on real temporary folders, with the account check replaced so that
 * markers are in use. The first tests write and read single files, covering changed names, the
 * user's own text and refusals. The later ones replace the store's lists to see which linked
 * folders lack a marker, and finally search a small tree under a pretend home folder.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import { expect, test, vi } from "vitest";
import { slashed } from "../agents/agent-files.testing.ts";
import type { Area, Project } from "../domain/types.ts";
import { store } from "../store/facade.ts";
import { markAll, markedAround, readMarker, unmarked, writeMarker } from "./markers.ts";

// The plan of an account, the only one whose ids other computers know.
vi.mock(import("../account/connection.ts"), async (original) => ({
  ...(await original()),
  // Without this, `unmarked` and `markAll` would answer that there is nothing to do.
  usesCloud: async () => true,
}));

/**
 * The capitals, double space and double quotes are there to be normalised; `shop` below is what
 * reading gives back.
 */
const PROJECT = { id: "0B6F3C1E-8E0A-4A77-9C55-3F1B2D4E5F60", name: 'The  "big" shop' };
const AREA = { id: "11111111-2222-4333-8444-555555555555", name: "Clients" };
const shop = { id: PROJECT.id.toLowerCase(), name: "The 'big' shop" };

/**
 * Resolved because the temporary directory may itself be a symbolic link, and `markedAround`
 * answers with real paths that are compared with these.
 */
const newFolder = () => realpathSync(mkdtempSync(join(tmpdir(), "marked-")));
const textIn = (folder: string) => readFileSync(join(folder, "tavrenly.md"), "utf8");

function folderWith(text: string): string {
  const folder = newFolder();
  writeFileSync(join(folder, "tavrenly.md"), text);
  return folder;
}

test("a folder's marker names its project and area, tells people what it is and follows their new names", async () => {
  const folder = newFolder();
  expect(writeMarker(folder, "project", PROJECT)).toBeNull();
  expect(writeMarker(folder, "area", AREA)).toBeNull();
  expect(readMarker(folder)).toEqual({ project: shop, area: AREA });
  expect(textIn(folder)).toMatch(
    `project_name: "The 'big' shop"\narea: ${AREA.id}\narea_name: "Clients"\n---\n# Tavrenly\n\nThis folder is the project **The 'big' shop** and the workspace of the area **Clients** in [Tavrenly](`,
  );

  // As git checks it out on Windows.
  writeFileSync(join(folder, "tavrenly.md"), textIn(folder).replaceAll("\n", "\r\n"));
  // The changed name forces a rewrite, so both the front matter and the heading have to be
  // recognised with `\r\n` endings.
  writeMarker(folder, "project", { ...PROJECT, name: "Shop" });
  expect(textIn(folder)).toContain("the project **Shop** and");
  expect(textIn(folder)).not.toContain("big");
  // The temporary file written beside the marker is gone too.
  expect(readdirSync(folder)).toEqual(["tavrenly.md"]);
});

test("the user's own text stays, and a file that can't be read or is too long isn't written over", async () => {
  // The second `---` belongs to the user's text: front matter counts only at the very start of the
  // file.
  const own = folderWith("# Notes\n\n---\nKeep me\n");
  writeMarker(own, "area", AREA);
  writeMarker(own, "project", PROJECT);
  expect(textIn(own)).toMatch(/\n---\n# Notes\n\n---\nKeep me\n$/);

  // One byte over the limit.
  const long = folderWith("x".repeat(65_537));
  expect(writeMarker(long, "project", PROJECT)).toBe("tavrenly.md there is too big to be Tavrenly's");
  const unreadable = newFolder();
  // A directory of the marker's name exists and is small enough, but gives no text to read.
  mkdirSync(join(unreadable, "tavrenly.md"));
  expect(writeMarker(unreadable, "project", PROJECT)).toBe("tavrenly.md there can't be read");
  expect([long, unreadable].map((folder) => readdirSync(folder))).toEqual([["tavrenly.md"], ["tavrenly.md"]]);
  expect(writeMarker(join(own, "gone"), "project", PROJECT)).toBe("That folder doesn't exist.");
});

test("an id that other computers can't know is no marker", async () => {
  // The halves are judged separately: `shop` is no UUID and drops out, while the area stays, with
  // an empty name because none is given.
  expect(readMarker(folderWith(`---\nproject: shop\narea: ${AREA.id}\n---\n`))).toEqual({
    project: null,
    area: { id: AREA.id, name: "" },
  });
  // An id of the local kind, an id outside front matter, and a file too long in bytes: 33,000
  // letters of two bytes each make 66,000, over 65,536.
  for (const text of [
    "---\nproject: shop\n---\n",
    `project: ${AREA.id}`,
    `---\nproject: ${AREA.id}\n---\n${"ż".repeat(33_000)}`,
  ]) {
    expect(readMarker(folderWith(text))).toBeNull();
  }
  expect(readMarker(newFolder())).toBeNull();
});

test("adding the missing markers counts those written and tells why one couldn't be", async () => {
  const [missing, named, long] = [newFolder(), newFolder(), folderWith("x".repeat(65_537))];
  writeMarker(named, "project", PROJECT);
  // All five share one id. `named` has its marker already, the folder `gone` doesn't exist and the
  // last record has none, which leaves `missing` and `long` to be tried.
  const records = [missing, named, long, join(named, "gone"), null].map((folder) => ({ ...PROJECT, folder }));
  vi.spyOn(store, "listProjects").mockResolvedValue(records as Project[]);
  vi.spyOn(store, "listAreas").mockResolvedValue([{ ...AREA, folder: named }] as Area[]);
  const warned = vi.spyOn(console, "warn").mockReturnValue();

  const problem = "tavrenly.md there is too big to be Tavrenly's";
  // The two are the project in `missing` and the area in `named`; `long` supplies the problem.
  expect(await markAll()).toEqual({ written: 2, problem });
  expect(warned).toHaveBeenCalledExactlyOnceWith(
    `[ombrisk] couldn't write tavrenly.md in ${long}: ${problem}`,
  );
  expect(readMarker(named)).toEqual({ project: shop, area: AREA });
});

test("of two projects in one folder either may be named", async () => {
  const folder = newFolder();
  const projects = [PROJECT, { id: "22222222-2222-4333-8444-555555555555", name: "Blog" }];
  vi.spyOn(store, "listProjects").mockResolvedValue(projects.map((one) => ({ ...one, folder }) as Project));
  vi.spyOn(store, "listAreas").mockResolvedValue([]);
  expect((await unmarked()).projects).toHaveLength(2);
  for (const project of projects) {
    writeMarker(folder, "project", project);
    expect((await unmarked()).projects).toEqual([]);
  }
  // It was linked elsewhere since.
  writeMarker(folder, "project", AREA);
  expect((await unmarked()).projects).toHaveLength(2);
});

test("markers are found in a folder, in those in it and beside it, but not all over the home folder", async () => {
  const home = newFolder();
  // `homedir` follows `HOME` on POSIX systems and `USERPROFILE` on Windows.
  vi.stubEnv("HOME", home);
  vi.stubEnv("USERPROFILE", home);
  for (const path of [
    "code/shop",
    "code/blog",
    "code/shop/web",
    "code/.hidden",
    "code/shop/web/deep",
    "notes",
  ]) {
    mkdirSync(join(home, path), { recursive: true });
    writeMarker(join(home, path), "project", PROJECT);
  }
  const around = async (...folders: string[]) =>
    (await markedAround(folders)).map(({ folder }) => slashed(relative(home, folder)));
  // The search goes one level down from `shop` and from its parent `code`, so `deep` is out of
  // range. The empty and the relative path add nothing.
  expect(await around(join(home, "code/shop"), "", "code")).toEqual([
    "code/shop",
    "code/shop/web",
    "code/blog",
  ]);
  // The parent of both is the home folder, which isn't listed. `code` is searched only one level
  // down, so `code/shop/web` is missing here.
  expect(await around(join(home, "notes"), join(home, "code"))).toEqual(["notes", "code/blog", "code/shop"]);
});
