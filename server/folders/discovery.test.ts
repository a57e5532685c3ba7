/*
 * Builds folder trees with git files and agent records under a home folder, then checks which of
 * them are offered as projects and areas. The setup before each test clears the worked folders and
 * the store, so a test sees nothing but what it writes itself. Repositories, agent work and plan
 * records have to be in place before the search runs, because it reads them at that moment. Most
 * checks compare results by their path in the home folder; the last two tests call the repository
 * finder and the held scan directly.
 */
import { mkdirSync, symlinkSync, utimesSync } from "node:fs";
import { join, relative } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { agentFiles, slashed } from "../agents/agent-files.testing.ts";
import { setAreaFolder, setProjectFolder } from "../device/bindings.ts";
import type { AreaCandidate, FolderCandidate } from "../domain/found-work.ts";
import type { Project } from "../domain/types.ts";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { findWork } from "./discovery.ts";
import { lastFolderScan, refreshFolders } from "./folder-scan.ts";
import { repositoryFinder } from "./repositories.ts";

const DAY = 24 * 60 * 60 * 1000;
let files: ReturnType<typeof agentFiles>;
/**
 * Gathers the entries of all workIn calls in one test, since each call writes Codex's state file
 * anew and would otherwise drop the earlier ones.
 */
let worked: Record<string, object>;

beforeEach(() => {
  files = agentFiles();
  worked = {};
  freshStart();
});

const at = (path: string) => join(files.folder, "home", path);
const write = (path: string, content: unknown) => files.write(`home/${path}`, content);

/** Repositories, last touched so many days ago. */
function repos(paths: string[], { daysAgo = 0, url = "" } = {}): void {
  const touched = new Date(Date.now() - daysAgo * DAY);
  for (const path of paths) {
    write(`${path}/.git/config`, url && `[remote "origin"]\nurl = ${url}\n`);
    write(`${path}/.git/HEAD`, "ref: refs/heads/main");
    // The time is set after the write, because writing the file would move it back to now.
    utimesSync(at(`${path}/.git/HEAD`), touched, touched);
  }
}

/** An agent worked there so many days ago. */
function workIn(paths: string[], { daysAgo = 0, name }: { daysAgo?: number; name?: string } = {}): void {
  for (const path of paths) {
    // The folder has to exist, as a trace to a folder that can't be found is passed over by the
    // search. For a repository made before, this changes nothing.
    mkdirSync(at(path), { recursive: true });
    worked[path] = { rootPaths: [at(path)], updatedAt: Date.now() - daysAgo * DAY, name };
  }
  files.write("codex/.codex-global-state.json", { "local-projects": worked });
}

/** What is found, by its place in the home folder. */
async function found() {
  const { projects, areas } = await findWork();
  // Forward slashes make the expected paths the same on Windows. The entries keep the order in
  // which findWork returned them, so the tests can check that order too.
  const byPlace = <Found extends { folder: string }>(all: Found[]): Record<string, Found> =>
    Object.fromEntries(all.map((one) => [slashed(relative(at(""), one.folder)), one]));
  return { projects: byPlace<FolderCandidate>(projects), areas: byPlace<AreaCandidate>(areas) };
}

const suggestedOf = (all: Record<string, FolderCandidate | AreaCandidate>) =>
  Object.keys(all).filter((path) => all[path]!.suggested);

test("old and archived work is listed but not suggested, unless the plan has it as a project", async () => {
  await store.createProject({ name: "Old shop", areaId: "work" });
  // No agent worked in code/recent. It is found because agents worked in other repositories next
  // to it, which makes code a box whose repositories are all put on the list.
  repos(["code/recent", "code/Archiwum/done", "code/_old/old_shop"]);
  // The ages lie just around the limit. For code/stale both the repository and the work are 121
  // days old, so it isn't suggested; code/revived has work from 119 days ago, which is enough
  // although its repository is as old.
  repos(["code/stale", "code/revived"], { daysAgo: 121 });
  workIn(["code/Archiwum/done", "code/_old/old_shop", "code/stale"], { daysAgo: 121 });
  workIn(["code/revived"], { daysAgo: 119 });
  const { projects } = await found();
  expect(Object.keys(projects)).toHaveLength(5);
  expect(suggestedOf(projects)).toEqual(["code/_old/old_shop", "code/recent", "code/revived"]);
  // The spelling differs, yet old_shop is matched to "Old shop". That match gets it suggested in
  // spite of the _old folder around it.
  expect(projects["code/_old/old_shop"]!.joins).toEqual({ id: "old-shop", name: "Old shop" });
});

test("a folder that holds one repository is the project of its name, with what both agents did there", async () => {
  await store.createProject({ name: "Web Shop", areaId: "work" });
  repos(["web-shop/source"], { daysAgo: 200 });
  // Codex worked in the folder around the repository. As the plan has a project of that name and
  // the folder holds one repository, openHolders passes the name and the use on to web-shop/source
  // and drops the outer folder.
  workIn(["web-shop"], { daysAgo: 3 });
  // Claude's entry names a folder inside the repository, and the work counts for the repository.
  // It has no time, so the expected use is 0.
  files.write("claude/.claude.json", { projects: { [at("web-shop/source/lib")]: {} } });
  mkdirSync(at("web-shop/source/lib"));
  expect((await found()).projects).toEqual({
    "web-shop/source": {
      folder: at("web-shop/source"),
      name: "web-shop",
      sources: ["claude-cli", "codex-app"],
      used: { claude: 0, codex: expect.any(Number) },
      touched: expect.any(Number),
      projectId: null,
      joins: { id: "web-shop", name: "Web Shop" },
      suggested: true,
      problem: null,
      repo: null,
      area: null,
      holds: 0,
      copyOf: null,
    },
  });
});

test("work in the documents folder makes it no project, also when it is a link to another place", async () => {
  mkdirSync(at("drive/docs"), { recursive: true });
  // The search checks both the path that the agent recorded and the real folder behind it, so
  // Documents stays out even though it resolves to drive/docs. The type "junction" matters on
  // Windows alone, where such a link needs no special rights.
  symlinkSync(at("drive/docs"), at("Documents"), "junction");
  workIn(["Documents", "notes"]);
  expect(Object.keys((await found()).projects)).toEqual(["notes"]);
});

test("a copy of a repository is told apart from the project or the folder that stands for it", async () => {
  const [linked] = await Promise.all(
    ["Linked", "Shop"].map((name) => store.createProject({ name, areaId: "work" })),
  );
  repos(["code/linked", "code/linked-2"], { url: "https://example.com/ann/linked" });
  repos(["code/tool"], { url: "git@example.com:ann/tool.git" });
  // Of the two copies, code/tool was touched later and is the one with agent work, so it stands
  // for the repository and tool-2 is the copy.
  repos(["code/tool-2"], { url: "git@example.com:ann/tool.git", daysAgo: 1 });
  setProjectFolder(linked!.id, at("code/linked"));
  // The repository outweighs the name: code/Shop is called like the project but comes from bob, so
  // the project goes to code/our-shop, which has ann's address.
  await store.setProjectRepo("shop", "example.com/ann/shop");
  repos(["code/Shop"], { url: "https://example.com/bob/shop" });
  repos(["code/our-shop"], { url: "https://example.com/ann/shop" });
  workIn(["code/tool"]);

  const { projects } = await found();
  // One value stands for three fields. The lower-case "linked" is the project's id, the
  // capitalised names are those of projects, and "tool" can come from copyOf alone, because no
  // project is called that.
  expect(
    Object.fromEntries(
      Object.entries(projects).map(([path, { projectId, joins, copyOf, suggested }]) => [
        path,
        [projectId ?? joins?.name ?? copyOf, suggested],
      ]),
    ),
  ).toEqual({
    "code/linked": ["linked", false],
    "code/linked-2": ["Linked", false],
    "code/tool": [null, true],
    "code/tool-2": ["tool", false],
    "code/our-shop": ["Shop", true],
    "code/Shop": [null, true],
  });
});

test("a folder of projects goes to the area that its marker, its projects or its name tell", async () => {
  for (const name of ["Team", "Lab", "Fun"]) await store.createArea({ name, color: "#6A8DC3" });
  for (const name of ["api", "web"]) await store.createProject({ name, areaId: "team" });
  repos(["x/acme/api", "x/acme/web", "x/acme/more", "x/fun/game", "x/fun/quiz", "x/rest/one", "x/rest/two"], {
    daysAgo: 300,
  });
  repos(["space/one"]);
  // No agent worked in space and it holds a single repository, so this link is what makes it a
  // box.
  setAreaFolder("lab", at("space"));
  // The work is recorded in the holding folders, not in their repositories. No project has their
  // names, so openHolders makes each of them a box rather than a project.
  workIn(["x/acme", "x/fun", "x/rest"], { daysAgo: 300 });

  const { areas } = await found();
  const offered = Object.entries(areas).map(([path, { areaId, joins, suggested }]) => [
    path,
    areaId ?? joins,
    suggested,
  ]);
  expect(offered).toEqual([
    ["space", "lab", false],
    ["x/acme", { id: "team", name: "Team", how: "projects" }, true],
    // Only its name, and nothing recent in it.
    ["x/fun", { id: "fun", name: "Fun", how: "name" }, false],
    ["x/rest", null, false],
  ]);
});

test("a folder that a marker names is offered to its project, wherever it is and whatever it is called", async () => {
  const id = "0b6f3c1e-8e0a-4a77-9c55-3f1b2d4e5f60";
  // Replaces the plan with one project whose id is known beforehand, so that the marker file below
  // can name it.
  vi.spyOn(store, "listProjects").mockResolvedValue([
    { id, name: "Handbook", areaId: "work", folder: null, repo: null } as Project,
  ]);
  // Markers are looked for around folders that are already known. This worked-in repository is
  // what leads the search to its neighbour code/docs.
  repos(["code/tool"]);
  workIn(["code/tool"]);
  // The marker's name is out of date on purpose of the check below: the project is matched by id,
  // and the candidate takes the name "Handbook" from the plan.
  write("code/docs/tavrenly.md", `---\nproject: ${id}\nproject_name: "Old name"\n---\n`);
  const { projects } = await found();
  expect(Object.keys(projects)).toEqual(["code/tool", "code/docs"]);
  expect(projects["code/docs"]).toMatchObject({
    name: "Handbook",
    joins: { id, name: "Handbook" },
    suggested: true,
  });
});

test("a scan that has listed its share of folders looks no deeper", async () => {
  repos(["a/one", "b/two", "c"]);
  const groups = async (listings: number) =>
    (await repositoryFinder(listings)(at(""))).map(({ folder }) => slashed(relative(at(""), folder)));
  expect(await groups(100)).toEqual(["a", "b", "c"]);
  // Two listings are used up by the home folder and a, so the repository in b stays unseen. The
  // folder c is a repository itself and is found without being listed.
  expect(await groups(2)).toEqual(["a", "c"]);
});

test("pages see the last scan, which a failed one leaves as it is", async () => {
  // The tests above call findWork directly and never refreshFolders, so no result is held yet.
  expect(lastFolderScan()).toBeNull();
  repos(["code/tool"]);
  workIn(["code/tool"]);
  // The second call comes while the first scan is running and gets the same promise, so two pages
  // asking together cause one scan.
  expect(refreshFolders()).toBe(refreshFolders());
  await refreshFolders();
  const scan = lastFolderScan()!;
  expect(scan.list.map(({ folder }) => folder)).toEqual([at("code/tool")]);

  vi.spyOn(store, "listProjects").mockRejectedValue(new Error("no"));
  const log = vi.spyOn(console, "error").mockReturnValue();
  await refreshFolders();
  expect(log).toHaveBeenCalledExactlyOnceWith("[ombrisk] finding folders failed", new Error("no"));
  // Compares the object itself, not just its content: the held scan is replaced only once a new
  // one has come to its end.
  expect(lastFolderScan()).toBe(scan);
});
