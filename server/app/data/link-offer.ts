import { authState } from "../../account/connection.ts";
import { deviceConfig } from "../../device/config.ts";
import type { FoundFolders, LinkOfferItem } from "../../domain/found-work.ts";
import { linkOffers } from "../../folders/found-folders.ts";
import { pagePlan } from "./page-plan.ts";

/** What of the account's projects and areas is on this computer too, once the first import is over. */
export async function linkOfferItems(found: FoundFolders | null): Promise<LinkOfferItem[]> {
  const { importOffered, linkOfferSeen } = deviceConfig();
  if (!found || !importOffered || !(await authState())) return [];
  const [projects, areas] = await Promise.all([pagePlan.projects(), pagePlan.areas()]);
  return linkOffers(projects, areas, found, linkOfferSeen);
}
