import { isNotSignedIn } from "../account/not-signed-in.ts";
import { deviceConfig } from "../device/config.ts";
import { withinReach } from "../device/folders.ts";
import type { AreaCandidate, FolderCandidate } from "../domain/found-work.ts";
import { processWide } from "../process/process-wide.ts";
import { findWork } from "./discovery.ts";
import { type MarkedFolder, markedAround } from "./markers.ts";

/** What the last look through this computer's folders found, for pages that can't wait for another. */
export type FolderScan = {
  /** When it ended, in milliseconds. */
  at: number;
  list: FolderCandidate[];
  boxes: AreaCandidate[];
  marked: MarkedFolder[];
  /** The folders of projects and areas whose drives answered. */
  linked: string[];
};

const held = processWide("folders", () => ({
  last: null as FolderScan | null,
  running: null as Promise<void> | null,
}));

export const lastFolderScan = (): FolderScan | null => held.last;

/** Looks through the folders again, or waits for the look under way. After a failure the last result stays. */
export function refreshFolders(): Promise<void> {
  held.running ??= scan()
    .catch((failure) => {
      if (!isNotSignedIn(failure)) console.error("[ombrisk] finding folders failed", failure);
    })
    .finally(() => {
      held.running = null;
    });
  return held.running;
}

async function scan(): Promise<void> {
  const { projects: list, areas: boxes } = await findWork({ link: false });
  const { folders, areaFolders } = deviceConfig();
  const linked = await withinReach([...Object.values(folders), ...Object.values(areaFolders)]);
  const marked = await markedAround([...linked, ...list.map(({ folder }) => folder)]);
  held.last = { at: Date.now(), list, boxes, marked, linked };
}
