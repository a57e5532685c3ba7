import type { ExecutionContext } from "../../../ui/sessions/execution.tsx";
import { thisDevice } from "../../agents/this-device.ts";
import { toolsCheckedAt } from "../../agents/tools.ts";
import { workspacesDir } from "../../device/data-dir.ts";
import { lastFolderScan, refreshFolders } from "../../folders/folder-scan.ts";
import { foundFolders } from "../../folders/found-folders.ts";
import { MODE } from "../../process/mode.ts";
import { pagePlan } from "./page-plan.ts";

const MINUTE = 60_000;

type ExecutionData = ExecutionContext & {
  /** The first look at this computer's agents and folders goes on: soon there is more. */
  isLooking: boolean;
};

/** Where agents can work, for every page. */
export async function executionData(): Promise<ExecutionData> {
  const scan = lastFolderScan();
  const isLooking = !scan || !toolsCheckedAt();
  const [projects, areas, listed] = await Promise.all([
    pagePlan.projects(),
    pagePlan.areas(),
    pagePlan.devices(),
  ]);
  const current = listed.filter(({ revokedAt }) => !revokedAt);
  if (MODE !== "desktop") {
    return { devices: current, hereId: null, desktop: false, folders: null, isLooking: false };
  }

  const here = await thisDevice(listed);
  const otherSessions = listed.find(({ id }) => id === here.id)?.otherSessions ?? [];
  // No page waits for it: the next one has what it finds.
  if (!scan || Date.now() - scan.at > MINUTE) refreshFolders();
  return {
    devices: [{ ...here, otherSessions }, ...current.filter(({ id }) => id !== here.id)],
    hereId: here.id,
    desktop: true,
    folders: { ...foundFolders(projects, areas, scan), workspaces: workspacesDir() },
    isLooking,
  };
}
