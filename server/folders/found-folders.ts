/*
 * Matches projects and areas that have no folder with the folders of the last scan, and picks out
 * the matches that are clear enough to offer. The matcher groups the scan once per call by marker,
 * repository and name, then collects folders for each record from the strongest reason to the
 * weakest. That order carries meaning: the list is cut from its end, and linkOffers takes the
 * first folder as the best one.
 */
import { join } from "node:path";
import { inside, keyOf, safeStat } from "../device/folders.ts";
import {
  type FolderMatch,
  type FoundFolder,
  type FoundFolders,
  type LinkOfferItem,
  linkOfferKey,
} from "../domain/found-work.ts";
import type { Area, Project } from "../domain/types.ts";
import type { FolderScan } from "./folder-scan.ts";
import { plainName } from "./offers.ts";

/**
 * The most folders returned for one record. The cut comes after matching, so the weaker matches at
 * the end are the ones that go.
 */
const MOST = 5;

type Kind = LinkOfferItem["kind"];

/** The folders of the last scan that may belong to the projects and areas without one. */
export function foundFolders(
  projects: readonly Project[],
  areas: readonly Area[],
  scan: FolderScan | null,
): FoundFolders {
  const match = matcher(projects, scan);
  const foundFor = (kind: Kind, records: readonly (Project | Area)[]) =>
    Object.fromEntries(
      records
        .filter(({ folder }) => !folder)
        .map((record) => [record.id, match(kind, record).slice(0, MOST)] as const)
        .filter(([, found]) => found.length > 0),
    );
  return { projects: foundFor("project", projects), areas: foundFor("area", areas) };
}

/** Every page asks for all of them, so each folder is looked at once and not for every record. */
function matcher(projects: readonly Project[], scan: FolderScan | null) {
  const usable = <Found extends { problem: string | null }>(found: Found[] = []) =>
    found.filter(({ problem }) => !problem);
  const folders = usable(scan?.list);
  const linked = projects.flatMap(({ folder, repo }) => (folder ? [{ folder, repo }] : []));
  // Folders of projects come before scanned ones, so they lead among the copies of a repository.
  // Folders without a repository share the key null, which is never looked up.
  const copies = Map.groupBy([...linked, ...folders], ({ repo }) => repo);
  const named = Map.groupBy(folders, ({ name }) => plainName(name));
  const marked = {
    project: Map.groupBy(scan?.marked ?? [], ({ marker }) => marker.project?.id),
    area: Map.groupBy(scan?.marked ?? [], ({ marker }) => marker.area?.id),
  };
  const boxes = Map.groupBy(usable(scan?.boxes), ({ joins }) => joins?.id);
  // Folders that projects already have. They are not matched again by name, nor to a project by
  // marker, but a shared repository still leads to them.
  const taken = new Set(linked.map(({ folder }) => keyOf(folder)));
  // A drive that is away would keep the whole server waiting.
  const reached = new Set([...(scan?.linked ?? []), ...folders.map(({ folder }) => folder)]);

  const keys = folders.map(({ folder }) => keyOf(folder));
  // True for a folder around at least two found ones. Such a folder looks like a group of
  // projects, so its name can match an area but not a project.
  const holdsSeveral = (outer: string) => keys.filter((key) => inside(key, outer)).length > 1;

  return (kind: Kind, { id, name, repo }: Project | Area): FoundFolder[] => {
    const found = new Map<string, FoundFolder>();
    const add = (folder: string, how: FolderMatch, repo: string | null = null) => {
      // The first reason for a folder stays. One that is marked and also holds the repository is
      // kept as "marker", in its earlier place.
      if (!found.has(keyOf(folder))) found.set(keyOf(folder), { folder, repo, how });
    };

    for (const { folder } of marked[kind].get(id.toLowerCase()) ?? []) {
      if (kind === "area" || !taken.has(keyOf(folder))) add(folder, "marker");
    }
    // Boxes are grouped by the id in joins, so each box under this id has joins set.
    if (kind === "area") for (const { folder, joins } of boxes.get(id) ?? []) add(folder, joins!.how);

    if (repo) {
      for (const copy of copies.get(repo) ?? []) add(copy.folder, "repo", repo);
      // For "example.com/ann/all#apps/web" the folder is apps/web inside each copy of
      // example.com/ann/all. Without a # there is no path, and the loop below has nothing to go
      // through.
      const [repository = "", path] = repo.split("#");
      for (const copy of (path && copies.get(repository)) || []) {
        const folder = join(copy.folder, ...path!.split("/"));
        if (reached.has(copy.folder) && safeStat(folder)?.isDirectory()) add(folder, "repo", repo);
      }
    } else if (found.size === 0 && plainName(name)) {
      // Names are the last resort, for a record that has no repository and has found nothing yet.
      // Both sides go through plainName, so "Portfolio site" finds "portfolio-site".
      for (const other of named.get(plainName(name)) ?? []) {
        if (taken.has(keyOf(other.folder)) || (kind === "project" && holdsSeveral(keyOf(other.folder))))
          continue;
        add(other.folder, "name", other.repo);
      }
    }
    return [...found.values()];
  };
}

/** What can be linked without a look at it: the folder belongs to the record by more than its name, and no other does. */
export function linkOffers(
  projects: readonly Project[],
  areas: readonly Area[],
  found: FoundFolders,
  answered: readonly string[],
): LinkOfferItem[] {
  const offer = (kind: Kind, { id, name }: Project | Area, [best, ...others]: FoundFolder[] = []) => {
    // A rival counts only if it matched in the same way as the best. A marker followed by a
    // repository match is offered, two repository matches are not.
    if (!best || best.how === "name" || others.some(({ how }) => how === best.how)) return [];
    return [{ kind, id, name, folder: best.folder, how: best.how }];
  };
  return [
    ...projects.flatMap((project) => offer("project", project, found.projects[project.id])),
    ...areas.flatMap((area) => offer("area", area, found.areas[area.id])),
  ].filter((item) => !answered.includes(linkOfferKey(item)));
}
