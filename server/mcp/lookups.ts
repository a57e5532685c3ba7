import { folderProblem } from "../device/folders.ts";
import type { Area, CalendarEvent, Project, Task } from "../domain/types.ts";
import { MODE } from "../process/mode.ts";
import { store } from "../store/facade.ts";
import { refuse } from "./refusal.ts";
import { listOrNone } from "./texts.ts";

// Agents name things as people do. What fits nothing, or several, is refused with what there is.

export async function resolveArea(text: string): Promise<Area> {
  const areas = await store.listAreas();
  const { found, several } = lookUp(areas, text, ({ key }) => key);
  if (found) return found;
  if (several.length > 0) {
    const names = several.map(({ name }) => name);
    if (new Set(names).size < names.length) {
      refuse(`"${text}" matches several areas: ${listed(several)}. Use the id.`);
    }
    refuse(`"${text}" matches several areas: ${names.join(", ")}. Be more specific.`);
  }
  refuse(`No area matches "${text}". Areas: ${listed(areas)}.`);
}

/** Null for the Inbox. */
export async function resolveAreaOrInbox(text: string | null): Promise<Area | null> {
  return text === null || isInbox(text) ? null : resolveArea(text);
}

export const isInbox = (text: string) => ["inbox", "none", "no area"].includes(text.trim().toLowerCase());

export async function resolveProject(text: string): Promise<Project> {
  const projects = await store.listProjects();
  const { found, several } = lookUp(projects, text);
  if (found) return found;
  if (several.length > 0) refuse(`"${text}" matches several projects: ${listed(several)}. Use the id.`);
  refuse(`No project matches "${text}". Projects: ${listed(projects)}.`);
}

/**
 * The record that is called just so, else of this id, key or name in any case, else the only one whose name holds
 * the text. An id stays when a name changes: "Dev" must not delete the area that was called so once.
 */
function lookUp<Named extends { id: string; name: string }>(
  records: readonly Named[],
  text: string,
  keyOf: (record: Named) => string | null = () => null,
): { found?: Named; several: Named[] } {
  const given = text.trim();
  const wanted = given.toLowerCase();
  // Every name holds an empty text.
  if (!wanted) return { several: [] };
  const only = (fitting: Named[]) => ({
    found: fitting.length === 1 ? fitting[0] : undefined,
    several: fitting,
  });

  const namesakes = records.filter(({ name }) => name.trim() === given);
  if (namesakes.length > 0) {
    const meant = namesakes.find(({ id }) => id === given);
    return meant ? { found: meant, several: [] } : only(namesakes);
  }
  const found =
    records.find(({ id }) => id.toLowerCase() === wanted) ??
    records.find((record) => keyOf(record)?.toLowerCase() === wanted);
  if (found) return { found, several: [] };
  const named = records.filter(({ name }) => name.trim().toLowerCase() === wanted);
  return only(named.length > 0 ? named : records.filter(({ name }) => name.toLowerCase().includes(wanted)));
}

const listed = (records: readonly { id: string; name: string }[]) =>
  listOrNone(records.map(({ id, name }) => `${name} (${id})`));

export async function taskByKey(text: string): Promise<Task> {
  const key = text.trim().toUpperCase();
  const task = key ? await store.getTask(key) : null;
  // The store also takes a task's number, which no agent ever sees: "12" must not delete whatever task has it.
  return task?.key.toUpperCase() === key ? task : refuseTask(text);
}

export async function tasksByKeys(texts: readonly string[]): Promise<Task[]> {
  const tasks = new Map((await store.listTasks()).map((task) => [task.key.toUpperCase(), task]));
  return texts.map((text) => tasks.get(text.trim().toUpperCase()) ?? refuseTask(text));
}

const refuseTask = (text: string) =>
  refuse(`No task ${text}. Task keys look like WRK-12; list_tasks finds them.`);

export async function eventById(eventId: number): Promise<CalendarEvent> {
  return (await store.getEvent(eventId)) ?? refuse(`No event ${eventId}. list_events shows event ids.`);
}

type Place = { projectId?: string | null; areaId?: string | null };

/** Where tasks go that are given this project and area. What is left out of the place stays as it is. */
export async function moveTarget(
  project: string | null | undefined,
  area: string | null | undefined,
): Promise<(task: Task) => Place> {
  const areaId = area === undefined ? undefined : ((await resolveAreaOrInbox(area))?.id ?? null);
  if (typeof project === "string") {
    const target = await resolveProject(project);
    if (areaId !== undefined && areaId !== target.areaId) {
      const place = await areaName(target);
      refuse(`Project ${target.name} is in ${place}; leave out the area when moving to a project.`);
    }
    return () => ({ projectId: target.id, areaId: target.areaId });
  }
  if (areaId === undefined) return () => (project === null ? { projectId: null } : {});
  const projects = await store.listProjects();
  return (task) => {
    const current = projects.find(({ id }) => id === task.projectId);
    const leaves = project === null || (task.projectId !== null && current?.areaId !== areaId);
    return { areaId, ...(leaves && { projectId: null }) };
  };
}

export async function areaName({ areaId }: Project): Promise<string> {
  return (await store.listAreas()).find(({ id }) => id === areaId)?.name ?? areaId;
}

/** Refuses a folder that agents can't work in. */
export function checkFolder(folder: string | null | undefined): void {
  if (!folder) return;
  if (MODE === "web") {
    refuse(
      "Folders are set on the computer where sessions run, in its Tavrenly desktop app, not through Tavrenly Cloud.",
    );
  }
  const problem = folderProblem(folder);
  if (problem) refuse(`Can't use the folder ${folder}: ${problem}`);
}
