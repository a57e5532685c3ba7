import { areaPictureOf, deriveKey, renamedKey } from "../../domain/areas.ts";
import { areaIconOf } from "../../domain/icons.ts";
import { repoOf } from "../../domain/repo-form.ts";
import type { Area } from "../../domain/types.ts";
import type { AreaInput, AreaPatch } from "../contract.ts";
import { pictureHash } from "./picture-hash.ts";
import type { Columns, Table } from "./table.ts";

type AreaRow = Omit<Area, "folder">;

export const AREAS: Table<AreaRow> = {
  name: "areas",
  columns: {
    id: "id",
    name: "name",
    key: "key",
    color: "color",
    icon: "icon",
    picture: "picture",
    sort: "sort",
    repo: "repo",
  },
  forms: {},
};

export const areaOf = (row: AreaRow, folder: string | null): Area => ({
  ...row,
  icon: areaIconOf(row.icon),
  picture: pictureHash(row.picture),
  folder,
  repo: repoOf(row.repo),
});

const keysOf = (areas: readonly Area[]) => new Set(areas.map((area) => area.key));

/** `areas` are all there are. */
export const newArea = (input: AreaInput, areas: readonly Area[]): Columns => ({
  name: input.name.trim(),
  key: deriveKey(input.name, keysOf(areas)),
  color: input.color,
  icon: areaIconOf(input.icon),
  sort: Math.max(0, ...areas.map((area) => area.sort)) + 1,
});

/** `areas` are all there are; only a new name asks for them. */
export function areaChange(areaId: string, patch: AreaPatch, areas: readonly Area[]): Columns {
  const columns: Columns = {};
  if (patch.sort !== undefined) columns.sort = patch.sort;
  if (patch.color) columns.color = patch.color;

  const area = areas.find((each) => each.id === areaId);
  const name = patch.name?.trim();
  // The same name again must not cost the area its key: "Personal" would turn PER into PRS.
  if (name && area && name !== area.name) {
    const others = keysOf(areas.filter((each) => each !== area));
    Object.assign(columns, { name, key: renamedKey(name, area.key, others) });
  }

  if (patch.icon !== undefined) columns.icon = areaIconOf(patch.icon);
  if (patch.picture !== undefined) columns.picture = areaPictureOf(patch.picture);
  // An area has an icon or a picture, never both.
  if (columns.icon) columns.picture = null;
  if (columns.picture) columns.icon = null;
  return columns;
}
