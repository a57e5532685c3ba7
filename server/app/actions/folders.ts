import { findWork } from "../../agents/discovery.ts";
import { MODE } from "../../device/mode.ts";
import type { FoundWork } from "../../domain/found-work.ts";

/** What the folders on this computer offer to the plan. The hosted service sees none. */
export async function findWorkAction(): Promise<FoundWork> {
  return MODE === "desktop" ? findWork() : { projects: [], areas: [] };
}
