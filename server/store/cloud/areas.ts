import { areaFolder, forgetArea } from "../../device/bindings.ts";
import { areaPictureOf } from "../../domain/areas.ts";
import { repoOf } from "../../domain/repo-form.ts";
import type { Area } from "../../domain/types.ts";
import { MODE } from "../../process/mode.ts";
import type { StoreFacade } from "../contract.ts";
import { AREAS, areaChange, areaOf, newArea } from "../records/area.ts";
import { type Columns, isEmpty } from "../records/table.ts";
import { cloudClient, isUuid, recordOf, rowOf, withFreeKeys } from "./frame.ts";
import { allPages } from "./lists.ts";
import { addRow, type Changes, removeRow } from "./together.ts";

function areaIn(row: Columns): Area {
  const area = recordOf(AREAS, row);
  return areaOf(area, MODE === "desktop" ? areaFolder(area.id) : null);
}

export const listAreas: StoreFacade["listAreas"] = async () => {
  const cloud = await cloudClient();
  return (await allPages(() => cloud.from("areas").select().order("sort").order("id"))).map(areaIn);
};

export const areaPicture: StoreFacade["areaPicture"] = async (areaId) => {
  if (!isUuid(areaId)) return null;
  const cloud = await cloudClient();
  return areaPictureOf(
    (await rowOf(cloud.from("areas").select("picture").eq("id", areaId).maybeSingle()))?.picture,
  );
};

export const createArea: StoreFacade["createArea"] = (input) =>
  withFreeKeys(async () => {
    return areaIn(await addRow("areas", newArea(input, await listAreas())));
  });

export const deleteArea: StoreFacade["deleteArea"] = async (areaId) => {
  if (!isUuid(areaId)) return;
  await removeRow("areas", areaId);
  if (MODE === "desktop") forgetArea(areaId);
};

export const changes = {
  async updateArea(_shared, id, patch, seen) {
    if (!isUuid(id)) return { steps: [] };
    const set = areaChange(id, patch, patch.name?.trim() ? await listAreas() : []);
    return { steps: isEmpty(set) ? [] : [{ table: "areas", set, where: { id, ...seen }, must: true }] };
  },

  async setAreaRepo(_shared, id, given) {
    const repo = repoOf(given);
    return { steps: repo && isUuid(id) ? [{ table: "areas", set: { repo }, where: { id } }] : [] };
  },
} satisfies Partial<Changes>;
