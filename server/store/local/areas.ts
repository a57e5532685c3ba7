import { areaFolder, forgetArea, forgetProject } from "../../device/bindings.ts";
import { areaPictureOf } from "../../domain/areas.ts";
import { repoOf } from "../../domain/repo-form.ts";
import type { Area } from "../../domain/types.ts";
import type { AreaInput, AreaPatch } from "../contract.ts";
import { AREAS, areaChange, areaOf, newArea } from "../records/area.ts";
import { db, tx } from "./db.ts";
import { keptAreas } from "./plan-cache.ts";
import { listProjects } from "./projects.ts";
import { checkSeen, insertRow, rowsOf, slugId, updateRow } from "./rows.ts";

const areaRows = rowsOf(AREAS);

export function listAreas(): Area[] {
  return [...keptAreas(readAreas)];
}

const readAreas = () => areaRows("ORDER BY sort, rowid").map((row) => areaOf(row, areaFolder(row.id)));

export function areaPicture(areaId: string): string | null {
  const row = db().one<{ picture: string | null }>("SELECT picture FROM areas WHERE id = ?", areaId);
  return areaPictureOf(row?.picture);
}

export function createArea(input: AreaInput): Area {
  const areas = listAreas();
  const id = slugId(input.name, "area", (slug) => areas.some((area) => area.id === slug));
  insertRow("areas", { id, ...newArea(input, areas) });
  return listAreas().find((area) => area.id === id)!;
}

export function updateArea(areaId: string, patch: AreaPatch, seen?: Pick<Area, "sort">): void {
  tx(() => {
    if (seen) checkSeen(areaRows("WHERE id = ?", areaId)[0], seen);
    updateRow("areas", areaId, areaChange(areaId, patch, listAreas()));
  });
}

/** Its tasks go to the inbox and keep their keys. */
export function deleteArea(areaId: string): void {
  const projects = listProjects().filter((project) => project.areaId === areaId);
  tx(() => {
    const own = "(SELECT id FROM projects WHERE area_id = ?)";
    const connection = db();
    connection.run(
      `UPDATE tasks SET area_id = NULL, project_id = NULL WHERE area_id = ? OR project_id IN ${own}`,
      areaId,
      areaId,
    );
    connection.run("UPDATE events SET area_id = NULL WHERE area_id = ?", areaId);
    connection.run(`UPDATE projects SET after_project_id = NULL WHERE after_project_id IN ${own}`, areaId);
    connection.run(`UPDATE tasks SET related_project_id = NULL WHERE related_project_id IN ${own}`, areaId);
    connection.run("DELETE FROM projects WHERE area_id = ?", areaId);
    connection.run("DELETE FROM areas WHERE id = ?", areaId);
  });
  for (const project of projects) forgetProject(project.id);
  forgetArea(areaId);
}

export function setAreaRepo(areaId: string, repo: string | null): void {
  const identity = repoOf(repo);
  if (identity) updateRow("areas", areaId, { repo: identity });
}
