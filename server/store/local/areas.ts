import { areaFolder, forgetArea, forgetProject } from "../../device/config.ts";
import { areaPictureOf, deriveKey, renamedKey } from "../../domain/areas.ts";
import { areaIconOf } from "../../domain/icons.ts";
import { repoOf } from "../../domain/repo-form.ts";
import type { Area } from "../../domain/types.ts";
import type { AreaInput, AreaPatch } from "../contract.ts";
import { pictureHash } from "../picture-hash.ts";
import { pickColumns, slugId, updateRow } from "./core.ts";
import { db, tx } from "./db.ts";
import { keptAreas } from "./plan-cache.ts";
import { listProjects } from "./projects.ts";

export function listAreas(): Area[] {
  return [...keptAreas(readAreas)];
}

function readAreas(): Area[] {
  return db()
    .all<Area>("SELECT id, name, key, color, icon, picture, sort, repo FROM areas ORDER BY sort, rowid")
    .map((row) => ({
      ...row,
      icon: areaIconOf(row.icon),
      picture: pictureHash(row.picture),
      folder: areaFolder(row.id),
      repo: repoOf(row.repo),
    }));
}

export function areaPicture(areaId: string): string | null {
  const row = db().one<{ picture: string | null }>("SELECT picture FROM areas WHERE id = ?", areaId);
  return areaPictureOf(row?.picture);
}

export function createArea(input: AreaInput): Area {
  const areas = listAreas();
  const id = slugId(input.name, "area", (slug) => areas.some((area) => area.id === slug));
  db().insert("areas", {
    id,
    name: input.name.trim(),
    key: deriveKey(input.name, new Set(areas.map((area) => area.key))),
    color: input.color,
    icon: areaIconOf(input.icon),
    sort: Math.max(0, ...areas.map((area) => area.sort)) + 1,
  });
  return listAreas().find((area) => area.id === id)!;
}

export function updateArea(areaId: string, patch: AreaPatch): void {
  const columns = pickColumns(patch, { sort: "sort" });
  if (patch.color) columns.color = patch.color;

  const areas = listAreas();
  const area = areas.find((each) => each.id === areaId);
  const name = patch.name?.trim();
  // The same name again must not cost the area its key: "Personal" would turn PER into PRS.
  if (name && area && name !== area.name) {
    const others = new Set(areas.filter((each) => each !== area).map((each) => each.key));
    Object.assign(columns, { name, key: renamedKey(name, area.key, others) });
  }

  if (patch.icon !== undefined) columns.icon = areaIconOf(patch.icon);
  if (patch.picture !== undefined) columns.picture = areaPictureOf(patch.picture);
  // An area has an icon or a picture, never both.
  if (columns.icon) columns.picture = null;
  if (columns.picture) columns.icon = null;
  updateRow("areas", areaId, columns);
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
