import { setProjectServers } from "../../device/bindings.ts";
import { updateDevice } from "../../device/config.ts";
import { errorText } from "../../device/failures.ts";
import { folderProblem, keyOf } from "../../device/folders.ts";
import { type FoundWork, type LinkOfferItem, linkOfferKey } from "../../domain/found-work.ts";
import type { Translator } from "../../domain/translate.ts";
import type { ActionResult } from "../../domain/types.ts";
import { findWork } from "../../folders/discovery.ts";
import { type AreaRequest, importAreas, importProjects, type ProjectRequest } from "../../folders/import.ts";
import { linkFolder, linkWorkspace } from "../../folders/links.ts";
import { markAll } from "../../folders/markers.ts";
import { MODE } from "../../process/mode.ts";
import { store } from "../../store/facade.ts";
import { getTranslation } from "../translation.ts";
import { areTexts, refreshAndAnswer, refuse } from "./guard.ts";

/** What the folders on this computer offer to the plan. The hosted service sees none. */
export async function findWorkAction(): Promise<FoundWork> {
  return MODE === "desktop" ? findWork() : { projects: [], areas: [] };
}

/** Gives the area its workspace on this computer, or takes it away. */
export async function setAreaFolderAction(areaId: string, folder: string | null): Promise<ActionResult> {
  if (MODE !== "desktop") return refuse("Workspaces are set in the Tavrenly desktop app on this computer.");
  if (folder !== null && typeof folder !== "string") return refuse("Enter a folder path.");
  const area = (await store.listAreas()).find(({ id }) => id === areaId);
  if (!area) return refuse("Area not found");
  const problem = await linkWorkspace(area, folder?.trim() || null);
  return refreshAndAnswer(problem ? refuse(problem) : { ok: true, message: "Workspace saved" });
}

/** The project works in a folder that was found on this computer. */
export async function linkFoundFolderAction(projectId: string, folder: string): Promise<ActionResult> {
  if (MODE !== "desktop") return refuse("Folders are set in the Tavrenly desktop app.");
  if (typeof folder !== "string") return refuse("Choose a folder.");
  const problem = folderProblem(folder);
  if (problem) return refuse(`Can't use ${folder}: ${problem}`);
  const project = await store.getProject(projectId);
  if (!project) return refuse("Project not found");
  try {
    await linkFolder(project, folder);
  } catch (failure) {
    return refreshAndAnswer(refuse(errorText(failure)));
  }
  return refreshAndAnswer({ ok: true, message: `${project.name} works in ${folder} on this computer` });
}

/** The MCP servers that the project's sessions get here. With null they keep all that their agent has. */
export async function setProjectServersAction(
  projectId: string,
  names: string[] | null,
): Promise<ActionResult> {
  if (MODE !== "desktop") {
    return refuse(
      "A project's MCP servers are set in the desktop app, on the computer where its sessions run.",
    );
  }
  if (names !== null && !areTexts(names)) return refuse("Pick servers by name");
  if (!(await store.getProject(projectId))) return refuse("Project not found");
  setProjectServers(projectId, names);
  return refreshAndAnswer();
}

const MOST_AREAS = 200;

/** Makes folders that were found here into areas and projects. `areaId` is for new projects outside of them. */
export async function importProjectsAction(
  projects: ProjectRequest[],
  areaId: string | null,
  areas: AreaRequest[] = [],
): Promise<ActionResult> {
  if (MODE !== "desktop") return refuse("Import from the desktop app on the computer with the folders.");
  const isTextOrNone = (value: unknown) => value == null || typeof value === "string";
  const chosen = (Array.isArray(projects) ? projects : []).filter(
    (item) => areTexts([item?.folder, item?.name]) && isTextOrNone(item.projectId) && isTextOrNone(item.area),
  );
  const added = await importAreas(Array.isArray(areas) ? areas.slice(0, MOST_AREAS) : []);
  const known = new Set((await store.listAreas()).map(({ id }) => id));
  const areaFor = ({ area }: ProjectRequest) =>
    (area && added.areaOf.get(keyOf(area))) || (areaId && known.has(areaId) ? areaId : null);
  if (chosen.some((item) => !item.projectId && !areaFor(item)))
    return refuse("Pick an area for the projects");

  const { created, linked, skipped } = await importProjects(chosen, areaFor);
  updateDevice({ importOffered: true });
  const t = await getTranslation();
  const nameOf = ({ name }: { name: string }) => name;
  const done = importSummary(added, { created: created.map(nameOf), linked: linked.map(nameOf) }, t);
  const left = [...skipped, ...added.skipped].join(", ");
  if (done) {
    return refreshAndAnswer({ ok: true, message: left ? t("{0}. Skipped {1}.", [done, left]) : done });
  }
  return refreshAndAnswer(refuse(left ? `Couldn't add ${left}` : "Pick a project or an area to add"));
}

type Imported = { created: string[]; linked: string[] };

/** Put together in the user's language: translated as a whole afterwards, its parts would stay English. */
function importSummary(areas: Imported, projects: Imported, t: Translator): string {
  const parts: string[] = [];
  const add = (names: string[], one: (name: string) => string, more: (names: string[]) => string) => {
    if (names.length > 0) parts.push(names.length === 1 ? one(names[0]!) : more(names));
  };
  add(
    areas.created,
    (name) => t("added the area {0}", [name]),
    (names) => t("added the areas {0}", [names.join(", ")]),
  );
  add(
    projects.created,
    (name) => t("added {0}", [name]),
    ({ length }) => t("added {0} projects", [length]),
  );
  add(
    projects.linked,
    (name) => t("linked {0} to its folder here", [name]),
    ({ length }) => t("linked {0} projects to their folders here", [length]),
  );
  const workspaces = (names: string) => t("set the workspace of {0}", [names]);
  add(areas.linked, workspaces, (names) => workspaces(names.join(", ")));
  const summary = parts.join(", ");
  return summary.charAt(0).toUpperCase() + summary.slice(1);
}

/** The first start needn't offer the import again. */
export async function dismissImportAction(): Promise<ActionResult> {
  if (MODE === "desktop") updateDevice({ importOffered: true });
  return { ok: true };
}

/** Adds the markers by which the user's other computers know their copies of the linked folders. */
export async function markFoldersAction(): Promise<ActionResult> {
  if (MODE !== "desktop") return refuse("Folders are on the computer, in the Tavrenly desktop app.");
  const { written, problem } = await markAll();
  if (written === 0 && problem) return refreshAndAnswer(refuse(problem));
  if (written === 0)
    return refreshAndAnswer({ ok: true, message: "Every linked folder has its tavrenly.md" });
  const message = written === 1 ? "Added tavrenly.md to 1 folder" : `Added tavrenly.md to ${written} folders`;
  return refreshAndAnswer({ ok: true, message });
}

const MOST_ANSWERED = 500;

/** What the user has decided on isn't offered again. */
function noteAnswered(keys: string[]): void {
  updateDevice(({ linkOfferSeen: seen }) => ({ linkOfferSeen: [...seen, ...keys].slice(-MOST_ANSWERED) }));
}

type LinkRequest = Pick<LinkOfferItem, "kind" | "id" | "folder">;

/** Gives projects and areas from the user's other computers the folders that were found for them here. */
export async function linkFoundAction(items: LinkRequest[]): Promise<ActionResult> {
  if (MODE !== "desktop") return refuse("Folders are set in the Tavrenly desktop app.");
  const chosen = (Array.isArray(items) ? items : []).filter((item) => areTexts([item?.id, item?.folder]));
  const ofKind = (kind: LinkRequest["kind"]) => chosen.filter((item) => item.kind === kind);
  const t = await getTranslation();
  const skipped: string[] = [];
  let linked = 0;

  const projects = new Map((await store.listProjects()).map((project) => [project.id, project]));
  for (const { id, folder } of ofKind("project")) {
    const project = projects.get(id);
    const isFree = project && !project.folder && !folderProblem(folder);
    if (
      isFree &&
      (await linkFolder(project, folder).then(
        () => true,
        () => false,
      ))
    )
      linked += 1;
    else skipped.push(project?.name ?? t("a project"));
    projects.delete(id);
  }
  const areas = await store.listAreas();
  const workspaces = ofKind("area").flatMap(({ id, folder }) => {
    const area = areas.find((area) => area.id === id && !area.folder);
    return area ? [{ folder, areaId: id, name: area.name }] : [];
  });
  const added = await importAreas(workspaces);
  linked += added.linked.length;
  skipped.push(...added.skipped);
  noteAnswered(chosen.map(linkOfferKey));

  const left = skipped.join(", ");
  if (linked === 0) return refreshAndAnswer(refuse(left ? `Couldn't link ${left}` : "Nothing to link"));
  const done =
    linked === 1 ? t("Linked 1 folder on this computer") : t("Linked {0} folders on this computer", [linked]);
  return refreshAndAnswer({ ok: true, message: left ? t("{0}. Skipped {1}", [done, left]) : done });
}

const MOST_DISMISSED = 200;

/** The offers with these keys needn't be made again. */
export async function dismissLinkOfferAction(keys: string[]): Promise<ActionResult> {
  if (MODE === "desktop" && Array.isArray(keys)) {
    noteAnswered(keys.filter((key) => typeof key === "string").slice(0, MOST_DISMISSED));
  }
  return refreshAndAnswer();
}
