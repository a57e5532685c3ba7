import { homedir } from "node:os";
import { basename, dirname, parse, relative, sep } from "node:path";
import { breathe } from "../agents/pace.ts";
import { deviceConfig } from "../device/config.ts";
import { folderProblem, inside, keyOf, realFolder, safeStat, withinReach } from "../device/folders.ts";
import { repoIdentity } from "../device/repository.ts";
import { harnessAgent } from "../domain/agents.ts";
import type { FolderCandidate, FoundWork } from "../domain/found-work.ts";
import type { Agent, Area, Harness, Project } from "../domain/types.ts";
import { store } from "../store/facade.ts";
import { linkProjects } from "./links.ts";
import { type FolderMarker, type MarkedFolder, markedAround, readMarker } from "./markers.ts";
import { type Box, latestFirst, offerAreas, offerProjects, type Plan, plainName, planOf } from "./offers.ts";
import { gitKind, gitTouched, type RepoGroup, repositoryFinder } from "./repositories.ts";
import { ignoredFolder, workRoot, workTraces } from "./traces.ts";

type Candidate = {
  folder: string;
  /** What the agent's app calls it, or the folder that led here. */
  name: string;
  sources: Set<Harness>;
  used: Partial<Record<Agent, number>>;
  /** The repositories it stands for, unless it is one. */
  repos: string[];
  /** The folder of the box that holds it. */
  box: string | null;
};

type OpenBox = { folder: string; kind: Box["kind"]; groups: RepoGroup[] };

/** The folders of one scan by their keys, and what they are compared with. */
type Scan = {
  candidates: Map<string, Candidate>;
  /** Folders that became boxes. One that turns out to be a candidate after all is still known to agents. */
  setAside: Map<string, Candidate>;
  boxes: Map<string, OpenBox>;
  groupsOf: (folder: string) => Promise<RepoGroup[]>;
  markers: Map<string, FolderMarker | null>;
  plan: Plan;
  projectAt: Map<string, Project>;
  areaAt: Map<string, Area>;
};

/**
 * The folders in which the user works, each as the project or the area that it is or could be. Whatever waits for a
 * disk is awaited, so the server goes on with its other work meanwhile.
 */
export async function findWork({ link = true } = {}): Promise<FoundWork> {
  const candidates = await foldersWorkedIn();
  if (link) await linkProjects().catch((failure) => console.error("[ombrisk] project links failed", failure));
  const [projects, areas] = await Promise.all([store.listProjects(), store.listAreas()]);
  const { folders, areaFolders } = deviceConfig();
  const known = await withinReach([...Object.values(folders), ...Object.values(areaFolders)]);
  const scan: Scan = {
    candidates,
    setAside: new Map(),
    boxes: new Map(),
    groupsOf: repositoryFinder(),
    markers: new Map(),
    plan: planOf(projects, areas),
    projectAt: byFolder(projects, known),
    areaAt: byFolder(areas, known),
  };

  await openHolders(scan);
  for (const { folder } of scan.areaAt.values()) await addBox(scan, realFolder(folder!), "linked");
  await addParents(scan);
  const marked = await markedAround([...known, ...[...candidates.values()].map(({ folder }) => folder)]);
  for (const { folder, marker } of marked) if (marker.area) await addBox(scan, folder, "marker");
  await splitRoots(scan);
  fillBoxes(scan);

  const found: FolderCandidate[] = [];
  for (const candidate of candidates.values()) {
    await breathe();
    found.push(describe(scan, candidate));
  }
  const offered = offerProjects(found.sort(latestFirst), onlyMarked(scan, marked), scan.plan, scan.markers);
  return {
    projects: offered,
    areas: offerAreas(describeBoxes(scan), offered, scan.plan),
  };
}

/** The repositories in which agents have worked, and the folders that are none. */
async function foldersWorkedIn(): Promise<Map<string, Candidate>> {
  const candidates = new Map<string, Candidate>();
  const traces = Map.groupBy(await workTraces(), ({ folder }) => folder.trim());
  for (const folder of await withinReach([...traces.keys()])) {
    await breathe();
    const place = workRoot(folder);
    const root = realFolder(place);
    // "Documents" may be a link to another drive.
    if (!safeStat(folder) || ignoredFolder(place) || ignoredFolder(root)) continue;
    const candidate = candidates.get(keyOf(root)) ?? newCandidate(root);
    candidates.set(keyOf(root), candidate);
    for (const { source, at, name = "" } of traces.get(folder)!) {
      addUse(candidate, [source], { [harnessAgent(source)]: at });
      candidate.name ||= name.trim();
    }
  }
  return candidates;
}

const newCandidate = (folder: string, name = ""): Candidate => ({
  folder,
  name,
  sources: new Set(),
  used: {},
  repos: [],
  box: null,
});

function addUse(candidate: Candidate, sources: Iterable<Harness>, used: Candidate["used"]): void {
  for (const source of sources) candidate.sources.add(source);
  for (const [agent, at] of Object.entries(used) as [Agent, number][]) {
    candidate.used[agent] = Math.max(candidate.used[agent] ?? 0, at);
  }
}

/** The records that have one of the folders, by its key. */
function byFolder<Item extends Project | Area>(records: Item[], folders: string[]): Map<string, Item> {
  const at = new Map<string, Item>();
  for (const record of records) {
    if (!record.folder || !folders.includes(record.folder)) continue;
    const key = keyOf(realFolder(record.folder));
    if (!at.has(key)) at.set(key, record);
  }
  return at;
}

function markerOf({ markers }: Scan, folder: string): FolderMarker | null {
  if (!markers.has(folder)) markers.set(folder, readMarker(folder));
  return markers.get(folder)!;
}

function projectFor(scan: Scan, folder: string): Project | undefined {
  const { unlinked } = scan.plan;
  const marked = unlinked.ofId(markerOf(scan, folder)?.project?.id);
  return scan.projectAt.get(keyOf(folder)) ?? marked[0] ?? unlinked.ofName(basename(folder))[0];
}

function areaFor(scan: Scan, folder: string): Area | undefined {
  const { areas } = scan.plan;
  const marked = areas.ofId(markerOf(scan, folder)?.area?.id);
  return scan.areaAt.get(keyOf(folder)) ?? marked[0] ?? areas.ofName(basename(folder))[0];
}

/** Makes the folder a candidate. One that agents have worked in keeps what they did, and what their apps call it. */
function put({ candidates, setAside }: Scan, folder: string, name: string): Candidate {
  const key = keyOf(folder);
  const candidate = candidates.get(key) ?? setAside.get(key) ?? newCandidate(folder, name);
  candidates.set(key, candidate);
  return candidate;
}

async function addBox({ boxes, groupsOf }: Scan, folder: string, kind: Box["kind"]): Promise<void> {
  if (boxes.has(keyOf(folder)) || ignoredFolder(folder) || gitKind(folder)) return;
  const groups = await groupsOf(folder);
  if (groups.length > 0 || kind === "linked") boxes.set(keyOf(folder), { folder, kind, groups });
}

/**
 * Agents may have worked in a folder that only holds repositories. It stands for them when the plan has a project
 * for it, and is a box of projects otherwise.
 */
async function openHolders(scan: Scan): Promise<void> {
  const { candidates, setAside, areaAt, projectAt, groupsOf } = scan;
  for (const [key, holder] of [...candidates]) {
    await breathe();
    const { folder, name, sources, used } = holder;
    if (gitKind(folder)) continue;
    const repos = (await groupsOf(folder)).flatMap((group) => group.repos);
    if (repos.length === 0) continue;
    if (areaAt.has(key) || !projectFor(scan, folder)) {
      candidates.delete(key);
      setAside.set(key, holder);
      await addBox(scan, folder, "work");
    } else if (repos.length === 1 && !projectAt.has(key)) {
      candidates.delete(key);
      const candidate = put(scan, repos[0]!, "");
      // By this name the plan has a project for it.
      candidate.name ||= name || basename(folder);
      addUse(candidate, sources, used);
    } else {
      holder.repos = repos;
    }
  }
}

/** A folder with several repositories is a box when agents have worked in one of them. */
async function addParents(scan: Scan): Promise<void> {
  const repos = [...scan.candidates.values()].filter(({ folder }) => gitKind(folder) === "main");
  for (const parent of new Set(repos.map(({ folder }) => dirname(folder)))) {
    if (ignoredFolder(parent) || gitKind(parent)) continue;
    if ((await scan.groupsOf(parent)).length > 1) await addBox(scan, parent, "parent");
  }
}

/** A folder of clients, each with projects of their own, is no area: each client is one. */
async function splitRoots(scan: Scan): Promise<void> {
  const { boxes } = scan;
  for (const [key, { folder, kind, groups }] of [...boxes]) {
    if (kind === "linked" || depthOf(folder) > 2 || areaFor(scan, folder)) continue;
    const spaces = new Set<RepoGroup>();
    for (const group of groups) {
      if (!group.isRepo && (group.repos.length > 1 || areaFor(scan, group.folder))) spaces.add(group);
    }
    if (spaces.size < 2) continue;
    boxes.delete(key);
    for (const group of groups) {
      if (!spaces.has(group)) put(scan, group.repos[0]!, basename(group.repos[0]!));
      else {
        const box = boxes.get(keyOf(group.folder));
        if (box?.kind === "parent") box.kind = "root";
        await addBox(scan, group.folder, "root");
      }
    }
  }
}

/** How deep the folder lies in the home folder, or on its drive. */
function depthOf(folder: string): number {
  const home = homedir();
  const from = inside(keyOf(folder), keyOf(home)) ? home : parse(folder).root;
  return relative(from, folder).split(sep).length;
}

/** Settles which box holds which folders. */
function fillBoxes(scan: Scan): void {
  const { candidates, boxes, projectAt } = scan;
  const keys = [...boxes.keys()];
  for (const key of keys) if (keys.some((outer) => inside(key, outer))) boxes.delete(key);

  for (const box of boxes.values()) {
    for (const { folder, repos } of box.groups) {
      const only = repos.length === 1 ? repos[0]! : null;
      const isNamesake = only === null || plainName(basename(only)) === plainName(basename(folder));
      const candidate = put(scan, only ?? folder, basename(isNamesake ? folder : only));
      candidate.box ??= box.folder;
      if (!only && candidate.repos.length === 0) candidate.repos = repos;
    }
  }

  const holders = [...candidates].filter(([, { repos }]) => repos.length > 1).map(([key]) => key);
  for (const [key, candidate] of candidates) {
    if (!projectAt.has(key) && holders.some((holder) => inside(key, holder))) candidates.delete(key);
    else candidate.box ??= boxAround(boxes, key);
  }
}

function boxAround(boxes: Scan["boxes"], key: string): string | null {
  for (const [outer, { folder }] of boxes) if (inside(key, outer)) return folder;
  return null;
}

function describe(scan: Scan, { folder, name, sources, used, repos, box }: Candidate): FolderCandidate {
  const isRepo = gitKind(folder) === "main";
  const problem = folderProblem(folder);
  markerOf(scan, folder);
  return {
    folder,
    name: name || basename(folder),
    sources: [...sources].sort(),
    used,
    touched: gitTouched(isRepo ? [folder] : repos.slice(0, 40)),
    projectId: scan.projectAt.get(keyOf(folder))?.id ?? null,
    joins: null,
    suggested: false,
    problem,
    repo: isRepo && !problem ? repoIdentity(folder) : null,
    area: box,
    holds: repos.length > 1 ? repos.length : 0,
    copyOf: null,
  };
}

/** Folders that only a marker tells of: it names a project that has no folder here. */
function onlyMarked(scan: Scan, marked: MarkedFolder[]): FolderCandidate[] {
  const { candidates, boxes, plan, projectAt } = scan;
  return marked.flatMap(({ folder, marker }) => {
    const key = keyOf(folder);
    const [project] = plan.unlinked.ofId(marker.project?.id);
    if (!project || candidates.has(key) || projectAt.has(key)) return [];
    const candidate = { ...newCandidate(folder, project.name), box: boxAround(boxes, key) };
    const repo = folderProblem(folder) ? null : repoIdentity(folder);
    return { ...describe(scan, candidate), touched: 0, repo };
  });
}

function describeBoxes(scan: Scan): Box[] {
  return [...scan.boxes].map(([key, { folder, kind }]) => ({
    folder,
    name: basename(folder),
    kind,
    marker: markerOf(scan, folder),
    areaId: scan.areaAt.get(key)?.id ?? null,
    projectId: scan.projectAt.get(key)?.id ?? null,
    problem: folderProblem(folder),
  }));
}
