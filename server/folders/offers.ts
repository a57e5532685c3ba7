import { homedir } from "node:os";
import { relative, sep } from "node:path";
import type { AreaCandidate, FolderCandidate, FolderMatch } from "../domain/found-work.ts";
import type { Area, Project } from "../domain/types.ts";
import type { FolderMarker } from "./markers.ts";

type Match<Item> = {
  /** Those with the id, the repository or the name, in the plan's order. */
  ofId(id: string | null | undefined): Item[];
  ofRepo(repo: string | null): Item[];
  ofName(name: string): Item[];
};

/** What folders are compared with. */
export type Plan = {
  /** The projects that have no folder on this computer. */
  unlinked: Match<Project>;
  projects: Match<Project>;
  areas: Match<Area>;
};

export function planOf(projects: Project[], areas: Area[]): Plan {
  const unlinked = projects.filter(({ folder }) => !folder);
  return { unlinked: matchesAmong(unlinked), projects: matchesAmong(projects), areas: matchesAmong(areas) };
}

function matchesAmong<Item extends Project | Area>(records: Item[]): Match<Item> {
  const ids = Map.groupBy(records, ({ id }) => id.toLowerCase());
  const repos = Map.groupBy(records, ({ repo }) => repo);
  const names = Map.groupBy(records, ({ name }) => plainName(name));
  return {
    ofId: (id) => (id && ids.get(id.toLowerCase())) || [],
    ofRepo: (repo) => (repo && repos.get(repo)) || [],
    ofName: (name) => (plainName(name) && names.get(plainName(name))) || [],
  };
}

/** "My App" and "my_app" are one name. */
export const plainName = (name: string) => name.toLowerCase().replace(/[^\p{L}\p{N}]+/gu, "");

/** A folder of projects, which may be the workspace of an area. */
export type Box = {
  folder: string;
  name: string;
  /** How it was found. That it lies around a repository alone says little. */
  kind: "work" | "linked" | "parent" | "marker" | "root";
  marker: FolderMarker | null;
  areaId: string | null;
  projectId: string | null;
  problem: string | null;
};

export type Markers = ReadonlyMap<string, FolderMarker | null>;

const LATELY = 120 * 24 * 60 * 60 * 1000;
const ARCHIVE = /^[\s_.-]*(archives?|archived|archiwum|archiv|old|backups?|stare)[\s_.-]*$/i;

const isArchived = (folder: string) =>
  relative(homedir(), folder)
    .split(sep)
    .some((name) => ARCHIVE.test(name));

const lastWork = ({ touched, used }: FolderCandidate) => Math.max(touched, ...Object.values(used));

export const latestFirst = (one: FolderCandidate, other: FolderCandidate) =>
  lastWork(other) - lastWork(one) || one.name.localeCompare(other.name);

const named = ({ id, name }: Project | Area) => ({ id, name });

/**
 * Gives each folder the project that it seems to belong to, tells copies of one repository apart and suggests what
 * was worked on lately. `found` has the latest work first; the folders in `marked` are only known by their markers.
 */
export function offerProjects(
  found: FolderCandidate[],
  marked: FolderCandidate[],
  { unlinked, projects }: Plan,
  markers: Markers,
): FolderCandidate[] {
  const taken = new Set<string>();
  const isFree = ({ id }: Project) => !taken.has(id);
  const markedProject = (folder: string) => unlinked.ofId(markers.get(folder)?.project?.id).find(isFree);
  const standsFor = new Map<string, string>();

  const offers = found.map((candidate) => {
    const { folder, name, repo, projectId, problem, area } = candidate;
    if (projectId || problem) return candidate;
    const project =
      markedProject(folder) ??
      unlinked.ofRepo(repo).find(isFree) ??
      unlinked.ofName(name).find((one) => isFree(one) && (!one.repo || !repo || one.repo === repo));
    if (project) taken.add(project.id);
    const copyOf = project || !repo ? null : (standsFor.get(repo) ?? projects.ofRepo(repo)[0]?.name ?? null);
    if (repo && !standsFor.has(repo)) standsFor.set(repo, project?.name ?? copyOf ?? name);
    const isCurrent =
      Date.now() - lastWork(candidate) < LATELY && !isArchived(folder) && !(area && isArchived(area));
    return {
      ...candidate,
      joins: project ? named(project) : null,
      copyOf,
      suggested: copyOf === null && (project !== undefined || isCurrent),
    };
  });
  const byMarker = marked.flatMap((candidate) => {
    const project = markedProject(candidate.folder);
    if (!project) return [];
    taken.add(project.id);
    return [{ ...candidate, name: project.name, joins: named(project), suggested: !candidate.problem }];
  });
  return [...offers, ...byMarker];
}

/** Gives each folder of projects the area that it seems to belong to. `found` are the folders in and around them. */
export function offerAreas(
  boxes: Box[],
  found: FolderCandidate[],
  { unlinked, projects, areas }: Plan,
): AreaCandidate[] {
  const joined = new Set(found.map(({ joins }) => joins?.id));
  const contents = Map.groupBy(found, ({ area }) => area);
  const contentOf = (box: { folder: string }) => contents.get(box.folder) ?? [];

  const taken = new Set<string>();
  const firstFree = (how: FolderMatch, matching: Area[]) => {
    const area = matching.find(({ id }) => !taken.has(id));
    return area && { ...named(area), how };
  };
  const offers = boxes.map(({ folder, name, kind, marker, areaId, projectId, problem }): AreaCandidate => {
    const content = contentOf({ folder });
    const areasInside = content.flatMap(
      ({ projectId, joins }) => projects.ofId(projectId ?? joins?.id)[0]?.areaId ?? [],
    );
    const joins = areaId
      ? null
      : (firstFree("marker", areas.ofId(marker?.area?.id)) ??
        firstFree("projects", areas.ofId(majorityOf(areasInside))) ??
        firstFree("name", areas.ofName(name)) ??
        null);
    if (joins) taken.add(joins.id);
    const asProject =
      projects.ofId(projectId)[0] ??
      unlinked.ofId(marker?.project?.id)[0] ??
      unlinked.ofName(name).find(({ id }) => !joined.has(id));
    const isUsed = content.some(({ suggested }) => suggested);
    const isLikely = joins
      ? joins.how !== "name" || isUsed
      : isUsed && kind !== "parent" && !isArchived(folder);
    return {
      folder,
      name,
      areaId,
      joins,
      asProject: asProject ? named(asProject) : null,
      problem,
      suggested: isLikely && !areaId && !problem,
    };
  });

  const lastIn = (offer: AreaCandidate) => Math.max(0, ...contentOf(offer).map(lastWork));
  return offers.sort(
    (one, other) =>
      Number(other.areaId !== null) - Number(one.areaId !== null) ||
      lastIn(other) - lastIn(one) ||
      one.name.localeCompare(other.name),
  );
}

/** The text that most of them are, if two at least. */
function majorityOf(texts: string[]): string | null {
  const [[text, all] = [null, []]] = [...Map.groupBy(texts, (text) => text)].sort(
    ([, one], [, other]) => other.length - one.length,
  );
  return all.length > 1 && all.length * 2 > texts.length ? text : null;
}
