/*
 * Checks which scanned folders are matched to projects and areas without one, and which of those
 * matches are offered for linking. The scans are made by hand from small builders that fill in
 * what the matching reads, so no search runs here. The one folder tree made on the disk is
 * linked/apps/web, because a path inside a repository is the one kind of match that is looked up
 * there.
 */
import { mkdirSync, mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { AreaCandidate, FolderCandidate, FolderMatch } from "../domain/found-work.ts";
import type { Area, Project } from "../domain/types.ts";
import type { FolderScan } from "./folder-scan.ts";
import { foundFolders, linkOffers } from "./found-folders.ts";

const base = mkdtempSync(join(tmpdir(), "found-"));
const at = (...names: string[]) => join(base, ...names);

const project = (id: string, more: Partial<Project> = {}) =>
  ({ id, name: id, folder: null, repo: null, ...more }) as Project;
const area = (id: string, more: Partial<Area> = {}) =>
  ({ id, name: id, folder: null, repo: null, ...more }) as Area;

const work = (name: string, repo: string | null = null, more: Partial<FolderCandidate> = {}) =>
  ({ folder: at(name), name, repo, problem: null, ...more }) as FolderCandidate;

const scanOf = (scan: Partial<FolderScan>): FolderScan => ({
  at: 0,
  list: [],
  boxes: [],
  marked: [],
  linked: [],
  ...scan,
});

/** As "how folder", with the folder under the test's own. */
const short = (found: ReturnType<typeof foundFolders>["projects"]) =>
  Object.fromEntries(
    Object.entries(found).map(([id, list]) => [
      id,
      list.map(({ how, folder }) => `${how} ${folder.slice(base.length + 1).replaceAll("\\", "/")}`),
    ]),
  );

test("a project without a folder finds those that are marked, hold its repository or have its name", () => {
  // The project "web" finds this folder through the path after the # in its repository. Nothing
  // makes apps/gone, so the project "gone" finds none.
  mkdirSync(at("linked", "apps", "web"), { recursive: true });
  const projects = [
    project("linked", { folder: at("linked"), repo: "example.com/ann/all" }),
    project("AB", { repo: "example.com/ann/shop" }),
    project("web", { repo: "example.com/ann/all#apps/web" }),
    project("gone", { repo: "example.com/ann/all#apps/gone" }),
    project("Portfolio site"),
    project("clients"),
    project("broken"),
  ];
  // The marker says "ab" while the project's id is "AB": ids are put in lower case before they are
  // looked up.
  const marker = (id: string) => ({ project: { id, name: id }, area: null });
  // Several entries must not match. The folder "gone" has a project's name, but that project has a
  // repository and so isn't matched by name. The folder "clients" holds two other found folders,
  // and "broken" has a problem.
  const scan = scanOf({
    list: [
      work("shop", "example.com/ann/shop"),
      work("gone"),
      work("portfolio-site"),
      ...["clients", "clients/one", "clients/two"].map((name) => work(name)),
      work("broken", null, { problem: "That folder doesn't exist." }),
    ],
    marked: [
      { folder: at("linked"), marker: marker("ab") },
      { folder: at("copy"), marker: marker("ab") },
    ],
    linked: [at("linked")],
  });
  // For AB the marked folder comes before the one with its repository. The folder "linked" bears
  // the same marker but already belongs to another project, so it is left out.
  expect(short(foundFolders(projects, [], scan).projects)).toEqual({
    AB: ["marker copy", "repo shop"],
    web: ["repo linked/apps/web"],
    "Portfolio site": ["name portfolio-site"],
  });
  // Before the first scan only what the plan knows is there.
  const copy = project("copy", { repo: "example.com/ann/all" });
  // The project "web" finds nothing this time, since without a scan no drive is known to have
  // answered and its path isn't looked up.
  expect(short(foundFolders([...projects, copy], [], null).projects)).toEqual({ copy: ["repo linked"] });
});

test("an area finds its workspace, and no more than five folders", () => {
  const box = { folder: at("acme"), joins: { id: "acme", name: "Acme", how: "projects" }, problem: null };
  // Seven folders hold the area's repository, two more than the limit, so the list is cut to five.
  const copies = Array.from({ length: 7 }, (_, index) => work(`copy-${index}`, "example.com/ann/all"));
  const scan = scanOf({ boxes: [box as AreaCandidate], list: [...copies, work("Home!")] });
  const areas = [area("acme"), area("all", { repo: "example.com/ann/all" }), area("home")];
  const found = short(foundFolders([], areas, scan).areas);
  expect(found).toMatchObject({ acme: ["projects acme"], home: ["name Home!"] });
  expect(found.all).toHaveLength(5);
});

test("a folder is offered for linking when nothing else could be meant, until the user has answered", () => {
  const found = (...how: FolderMatch[]) =>
    how.map((how, index) => ({ folder: `${how}${index}`, repo: null, how }));
  // In "sure" the marker has no rival of its own kind, so the repository match behind it does no
  // harm. In "doubtful" two folders match equally well, and in "namesake" there is nothing but the
  // name.
  const projects = {
    sure: found("marker", "repo"),
    doubtful: found("repo", "repo"),
    namesake: found("name"),
    answered: found("repo"),
  };
  // The area "none" has no entry among the found folders, which must count as an empty list. The
  // answered key joins the record's id and the folder, here "answered" and "repo0".
  const offers = linkOffers(
    Object.keys(projects).map((id) => project(id)),
    [area("home"), area("none")],
    { projects, areas: { home: found("projects") } },
    ["answered>repo0"],
  );
  expect(offers.map(({ kind, id, folder }) => [kind, id, folder])).toEqual([
    ["project", "sure", "marker0"],
    ["area", "home", "projects0"],
  ]);
});
