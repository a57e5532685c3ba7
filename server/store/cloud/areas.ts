import { areaFolder, forgetArea } from "../../device/bindings.ts";
import { areaPictureOf } from "../../domain/areas.ts";
import { repoOf } from "../../domain/repo-form.ts";
import type { Area } from "../../domain/types.ts";
import { MODE } from "../../process/mode.ts";
import type { StoreFacade } from "../contract.ts";
import { AREAS, areaChange, areaOf, newArea } from "../records/area.ts";
import type { Columns } from "../records/table.ts";
import { allPages, cloudClient, isDuplicate, isUuid, mustSucceed, recordOf, rowOf } from "./frame.ts";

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

/** Two computers may derive one key at the same moment: the second one derives it anew. */
async function withFreeKey<Result>(write: (areas: Area[]) => Promise<Result>): Promise<Result> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await write(await listAreas());
    } catch (failure) {
      if (!isDuplicate(failure) || attempt === 5) throw failure;
    }
  }
}

export const createArea: StoreFacade["createArea"] = (input) =>
  withFreeKey(async (areas) => {
    const cloud = await cloudClient();
    return areaIn((await rowOf(cloud.from("areas").insert(newArea(input, areas)).select().single()))!);
  });

export const updateArea: StoreFacade["updateArea"] = async (areaId, patch) => {
  if (!isUuid(areaId)) return;
  const save = async (areas: Area[]) => {
    const columns = areaChange(areaId, patch, areas);
    if (Object.keys(columns).length === 0) return;
    const cloud = await cloudClient();
    await mustSucceed(cloud.from("areas").update(columns).eq("id", areaId));
  };
  await (patch.name?.trim() ? withFreeKey(save) : save([]));
};

export const deleteArea: StoreFacade["deleteArea"] = async (areaId) => {
  if (!isUuid(areaId)) return;
  const cloud = await cloudClient();
  await mustSucceed(cloud.from("areas").delete().eq("id", areaId));
  if (MODE === "desktop") forgetArea(areaId);
};

export const setAreaRepo: StoreFacade["setAreaRepo"] = async (areaId, repo) => {
  const identity = repoOf(repo);
  if (!identity || !isUuid(areaId)) return;
  const cloud = await cloudClient();
  await mustSucceed(cloud.from("areas").update({ repo: identity }).eq("id", areaId));
};
