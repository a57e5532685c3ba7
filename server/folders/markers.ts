/*
 * Keeps a small Markdown file in linked folders whose front matter holds the ids and names of the
 * project and area there. Writing reads the old file first, replaces one half, and keeps the other
 * half and the user's own text. Linking a folder writes its marker through `mark`, while `markAll`
 * fills in those that `unmarked` finds lacking; both do nothing outside desktop mode or without
 * the cloud. In the other direction, `markedAround` searches near given folders for markers.
 * Reading and writing share one normal form of ids and names, on which the comparisons rely.
 */
import { writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { usesCloud } from "../account/connection.ts";
import { breathe } from "../agents/pace.ts";
import { errorText } from "../device/failures.ts";
import { folderProblem, keyOf, realFolder, safeStat, subfolders, withinReach } from "../device/folders.ts";
import { readForeign } from "../device/foreign-files.ts";
import { removeLeftovers, replaceFile } from "../device/protected-files.ts";
import { isUuid } from "../device/random-id.ts";
import { oneLine } from "../domain/text.ts";
import type { Area, Project } from "../domain/types.ts";
import { WEBSITE } from "../domain/website.ts";
import { MODE } from "../process/mode.ts";
import { store } from "../store/facade.ts";

/** The file in a linked folder by which the user's other computers recognise their copies of that folder. */
const MARKER = "tavrenly.md";
/**
 * In bytes, for reading and for the file that would be replaced.
 */
const LONGEST = 65_536;

type Named = { id: string; name: string };
/**
 * Either half may be null, but `readMarker` gives null instead of a marker with both halves empty.
 */
export type FolderMarker = { project: Named | null; area: Named | null };
export type MarkedFolder = { folder: string; marker: FolderMarker };

/**
 * Anchored to the start of the file, so a later `---` in the user's text is no front matter.
 * Accepts both kinds of line ending.
 */
const FRONT_MATTER = /^---\r?\n([\s\S]*?)\r?\n---\r?\n?/;

export function readMarker(folder: string): FolderMarker | null {
  const text = readForeign(join(folder, MARKER), LONGEST);
  return text && markerIn(text.toString("utf8"));
}

function markerIn(text: string): FolderMarker | null {
  const values = new Map<string, string>();
  // Trimming each line drops the `\r` that splitting leaves. Lines that aren't `key: value` are
  // passed over, and of a repeated key the last value counts.
  for (const line of FRONT_MATTER.exec(text)?.[1]?.split("\n") ?? []) {
    const [, key, value] = /^([a-z_]+):(.*)$/.exec(line.trim()) ?? [];
    if (key)
      values.set(
        key,
        value!
          .trim()
          .replace(/^"(.*)"$/, "$1")
          .trim(),
      );
  }
  // The local store makes ids of names, which say nothing on another computer.
  const half = (kind: string) => {
    // The same normalising as on writing, so that an id in capitals or a differently spaced name
    // doesn't look like a change.
    const named = markable({ id: values.get(kind) ?? "", name: values.get(`${kind}_name`) ?? "" });
    return isUuid(named.id) ? named : null;
  };
  const marker = { project: half("project"), area: half("area") };
  return marker.project || marker.area ? marker : null;
}

/**
 * Double quotes become single ones because the name is written between double quotes: `The "big"
 * shop` is stored as `The 'big' shop`.
 */
const markable = ({ id, name }: Named): Named => ({
  id: id.toLowerCase(),
  name: oneLine(name.replaceAll('"', "'"), 200),
});

/**
 * Makes the folder's marker name the record. What else it names and the user's own text stay. Answers why it
 * couldn't, or null.
 */
export function writeMarker(folder: string, kind: "project" | "area", record: Named): string | null {
  const problem = folderProblem(folder);
  if (problem) return problem;
  const path = join(folder, MARKER);
  // Lies beside the marker, with the process and time in its name to keep writers apart. Declared
  // outside the `try` so that the `catch` can clear it away.
  const unfinished = `${path}.tavrenly-${process.pid}-${Date.now()}`;
  try {
    const file = safeStat(path);
    if (file && file.size > LONGEST) return /* translated */ "tavrenly.md there is too big to be Tavrenly's";
    // No file counts as empty text and may be created; undefined means that there is one that gave
    // no text, which must not be replaced.
    const old = file ? readForeign(path, LONGEST)?.toString("utf8") : "";
    if (old === undefined) return /* translated */ "tavrenly.md there can't be read";
    const current = markerIn(old);
    // Later entries win: first both halves empty, then what the file names, then this record. A
    // file naming area A that gets project P ends up with both.
    const marker = { project: null, area: null, ...current, [kind]: markable(record) };
    // Leaves the file untouched when id and name are already there, so linking again causes no
    // change in a repository.
    if (isDeepStrictEqual(marker, current)) return null;
    writeFileSync(unfinished, markedText(old, marker));
    replaceFile(unfinished, path);
    return null;
  } catch (failure) {
    removeLeftovers([unfinished]);
    return errorText(failure);
  }
}

function markedText(old: string, { project, area }: FolderMarker): string {
  const lines = [
    ...(project ? [`project: ${project.id}`, `project_name: "${project.name}"`] : []),
    ...(area ? [`area: ${area.id}`, `area_name: "${area.name}"`] : []),
  ];
  const body = old.replace(FRONT_MATTER, "");
  // Has to match the heading that `explanation` writes. A body recognised by it is written anew,
  // which is how changed names get into the text; any other body is kept as it is.
  const isOurs = !body.trim() || /^# Tavrenly\r?\n/.test(body);
  return `---\n${lines.join("\n")}\n---\n${isOurs ? explanation({ project, area }) : body}`;
}

function explanation({ project, area }: FolderMarker): string {
  const what = [
    ...(project ? [`the project **${project.name}**`] : []),
    ...(area ? [`the workspace of the area **${area.name}**`] : []),
  ].join(" and ");
  return `# Tavrenly

This folder is ${what} in [Tavrenly](${WEBSITE}), which keeps their tasks, deadlines and agent sessions.
Tavrenly finds this folder on your other computers by the ids above, so keep this file in the repository and don't change them.

For agents: with Tavrenly's MCP server, \`get_project\` (or \`list_tasks\` with the area) and the id above list the tasks for this folder.
`;
}

/** Whether ids mean the same on the user's other computers. */
const marksFolders = async () => MODE === "desktop" && (await usesCloud().catch(() => false));

type Linked = Pick<Project | Area, "id" | "name" | "folder">;

async function mark(kind: "project" | "area", record: Linked): Promise<string | null> {
  // Null therefore means that there is no problem to report, not that a file was written.
  if (!record.folder || !(await marksFolders())) return null;
  const problem = writeMarker(record.folder, kind, record);
  if (problem) console.warn(`[ombrisk] couldn't write ${MARKER} in ${record.folder}: ${problem}`);
  return problem;
}

/** Writes the marker of the project's folder here. That it couldn't is logged and answered, never thrown. */
export const markProject = (project: Linked) => mark("project", project);
export const markArea = (area: Linked) => mark("area", area);

/** The projects and areas with a folder here whose marker names neither them nor another one in that folder. */
export async function unmarked(): Promise<{ projects: Project[]; areas: Area[] }> {
  if (!(await marksFolders())) return { projects: [], areas: [] };
  const [projects, areas] = await Promise.all([store.listProjects(), store.listAreas()]);
  const linked = [...projects, ...areas].flatMap(({ folder }) => folder ?? []);
  // A look into a network drive that is away would hold everybody up.
  const inReach = new Set(await withinReach(linked));
  // `records` serves twice: as the list to filter and as the place to look up whom a marker names.
  const without = <Record extends Linked>(kind: "project" | "area", records: Record[]): Record[] =>
    records.filter(({ folder }) => {
      // Folders that can't be looked into now are left out rather than reported as unmarked.
      if (!folder || !inReach.has(folder) || folderProblem(folder)) return false;
      const marked = readMarker(folder)?.[kind]?.id;
      // The marker's id is in lower case already, the record's may not be.
      const named = records.filter(({ id }) => id.toLowerCase() === marked);
      // A file has room for one project. If A and B share a folder and it names A, neither is
      // missing; otherwise each run would replace one by the other. An id whose record has its
      // folder elsewhere doesn't count.
      return !named.some((other) => other.folder && keyOf(other.folder) === keyOf(folder));
    });
  return { projects: without("project", projects), areas: without("area", areas) };
}

/** Adds the markers that are missing: how many it wrote, and the first reason why one couldn't be. */
export async function markAll(): Promise<{ written: number; problem: string | null }> {
  const { projects, areas } = await unmarked();
  const answers: (string | null)[] = [];
  for (const project of projects) answers.push(await markProject(project));
  for (const area of areas) answers.push(await markArea(area));
  // Null answers are the successes: three answers with one problem make `written` 2. Projects are
  // tried before areas, so their problems come first.
  const problems = answers.filter((answer) => answer !== null);
  return { written: answers.length - problems.length, problem: problems[0] ?? null };
}

/**
 * Limits how many marker files one search tries to read.
 */
const MOST_LOOKED_AT = 800;

/** The marked ones among the folders, the folders in them and those beside them. */
export async function markedAround(folders: readonly string[]): Promise<MarkedFolder[]> {
  // Keeps the order of insertion, which is also the order of the results: a given folder, then
  // those in it, then those beside it. A folder met again keeps its first place and spelling.
  const around = new Map<string, string>();
  const add = (folder: string) => around.has(keyOf(folder)) || around.set(keyOf(folder), folder);
  const listed = new Set<string>();
  for (const folder of await withinReach(folders)) {
    await breathe();
    add(folder);
    const parent = dirname(folder);
    // The home folder or the root of a drive holds too much that is unrelated, so folders directly
    // in it are searched without their neighbours.
    const isBroad = keyOf(parent) === keyOf(homedir()) || parent === dirname(parent);
    for (const holder of isBroad ? [folder] : [folder, parent]) {
      // Neighbours share a parent, which needs listing just once.
      if (listed.has(holder)) continue;
      listed.add(holder);
      for (const child of subfolders(holder)) if (basename(child) !== "node_modules") add(child);
    }
    // Checked after a folder's surroundings were added, so the map can exceed the limit; the
    // `slice` below cuts it to size.
    if (around.size > MOST_LOOKED_AT) break;
  }

  const marked: MarkedFolder[] = [];
  for (const folder of [...around.values()].slice(0, MOST_LOOKED_AT)) {
    await breathe();
    const marker = readMarker(folder);
    if (marker) marked.push({ folder: realFolder(folder), marker });
  }
  return marked;
}
