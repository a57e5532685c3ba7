import { areaPictureProblem } from "../../domain/areas.ts";
import { areaIconOf, isAreaIcon } from "../../domain/icons.ts";
import { sortChanges } from "../../domain/order.ts";
import type { ActionResult } from "../../domain/types.ts";
import type { AreaInput, AreaPatch } from "../../store/contract.ts";
import { store, together } from "../../store/facade.ts";
import { untilCurrent } from "../../store/outdated.ts";
import { areTexts, refreshAndAnswer, refuse } from "./guard.ts";

export async function createAreaAction(input: AreaInput): Promise<ActionResult> {
  if (!input.name?.trim()) return refuse("Give the area a name");
  const { id, name, key } = await store.createArea(input);
  return refreshAndAnswer({ ok: true, id, message: `Created ${name} (${key})` });
}

export async function updateAreaAction(
  areaId: string,
  { name, color, icon }: Pick<AreaPatch, "name" | "color" | "icon">,
): Promise<ActionResult> {
  if (icon != null && !isAreaIcon(icon)) return refuse("Pick one of the icons");
  await store.updateArea(areaId, { name, color, icon: icon === undefined ? undefined : areaIconOf(icon) });
  return refreshAndAnswer();
}

export async function setAreaPictureAction(areaId: string, picture: string | null): Promise<ActionResult> {
  if (picture !== null) {
    const problem = typeof picture === "string" ? areaPictureProblem(picture) : "That isn't a picture.";
    if (problem) return refuse(problem);
  }
  await store.updateArea(areaId, { picture });
  return refreshAndAnswer();
}

export async function deleteAreaAction(areaId: string): Promise<ActionResult> {
  const [areas, projects, tasks] = await Promise.all([
    store.listAreas(),
    store.listProjects(),
    store.listTasks(),
  ]);
  const area = areas.find(({ id }) => id === areaId);
  if (!area) return refuse("Area not found");
  const inside = new Set(projects.filter((project) => project.areaId === areaId).map(({ id }) => id));
  const hasTasks = tasks.some(
    (task) => task.areaId === areaId || (task.projectId && inside.has(task.projectId)),
  );
  await store.deleteArea(areaId);
  const message = hasTasks ? `Deleted ${area.name}. Its tasks moved to the Inbox.` : `Deleted ${area.name}`;
  return refreshAndAnswer({ ok: true, message });
}

export async function reorderAreasAction(areaIds: string[], moved = areaIds): Promise<ActionResult> {
  if (!areTexts(areaIds) || !areTexts(moved)) return refuse("That isn't a list of areas.");
  return untilCurrent(async () => {
    const changes = sortChanges(await store.listAreas(), areaIds, moved);
    await together(...changes.map((change) => ["updateArea", ...change] as const));
    return refreshAndAnswer();
  });
}
