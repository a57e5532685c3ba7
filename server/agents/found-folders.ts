import { join } from "node:path";
import { inside, keyOf, safeStat } from "../device/folders.ts";
import type { FolderMatch, FoundFolder, FoundFolders } from "../domain/found-work.ts";
import type { Area, Project } from "../domain/types.ts";
import type { FolderScan } from "./folder-scan.ts";
import { plainName } from "./offers.ts";

const MOST = 5;

type Kind = "project" | "area";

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

function matcher(projects: readonly Project[], scan: FolderScan | null) {
  const usable = <Found extends { problem: string | null }>(found: Found[] = []) =>
    found.filter(({ problem }) => !problem);
  const folders = usable(scan?.list);
  const boxes = usable(scan?.boxes);
  const linked = projects.flatMap(({ folder, repo }) => (folder ? [{ folder, repo }] : []));
  const taken = new Set(linked.map(({ folder }) => keyOf(folder)));
  // A drive that is away would keep the whole server waiting.
  const reached = new Set([...(scan?.linked ?? []), ...folders.map(({ folder }) => folder)]);

  const holdsSeveral = (folder: string) =>
    folders.filter((other) => inside(keyOf(other.folder), keyOf(folder))).length > 1;

  return (kind: Kind, { id, name, repo }: Project | Area): FoundFolder[] => {
    const found = new Map<string, FoundFolder>();
    const add = (folder: string, how: FolderMatch, repo: string | null = null) => {
      if (!found.has(keyOf(folder))) found.set(keyOf(folder), { folder, repo, how });
    };

    for (const { folder, marker } of scan?.marked ?? []) {
      const isTaken = kind === "project" && taken.has(keyOf(folder));
      if (marker[kind]?.id === id.toLowerCase() && !isTaken) add(folder, "marker");
    }
    for (const { folder, joins } of boxes) if (kind === "area" && joins?.id === id) add(folder, joins.how);

    if (repo) {
      const copies = [...linked, ...folders];
      for (const copy of copies) if (copy.repo === repo) add(copy.folder, "repo", repo);
      const [repository, path] = repo.split("#");
      for (const copy of copies) {
        if (!path || copy.repo !== repository || !reached.has(copy.folder)) continue;
        const folder = join(copy.folder, ...path.split("/"));
        if (safeStat(folder)?.isDirectory()) add(folder, "repo", repo);
      }
    } else if (found.size === 0 && plainName(name)) {
      for (const other of folders) {
        if (plainName(other.name) !== plainName(name) || taken.has(keyOf(other.folder))) continue;
        if (kind === "area" || !holdsSeveral(other.folder)) add(other.folder, "name", other.repo);
      }
    }
    return [...found.values()];
  };
}
