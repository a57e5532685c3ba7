import type { ExecutionContext } from "../../../ui/sessions/execution.tsx";
import { runsHere, thisDevice } from "../../agents/this-device.ts";
import { toolsCheckedAt } from "../../agents/tools.ts";
import { workspacesDir } from "../../device/data-dir.ts";
import { computerNeeded } from "../../domain/computers.ts";
import { LIVE_STATUSES } from "../../domain/sessions.ts";
import { lastFolderScan, refreshFolders } from "../../folders/folder-scan.ts";
import { foundFolders } from "../../folders/found-folders.ts";
import { MODE } from "../../process/mode.ts";
import { store } from "../../store/facade.ts";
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
  const [projects, areas, listed, off, live] = await Promise.all([
    pagePlan.projects(),
    pagePlan.areas(),
    pagePlan.devices(),
    pagePlan.computersOff(),
    store.listSessions({ status: LIVE_STATUSES }),
  ]);
  const current = listed.filter(({ revokedAt }) => !revokedAt);
  const others = current.filter(({ id }) => !runsHere(id));
  const isElsewhere = live.some((session) => computerNeeded(session, others) !== null);
  const known = { off, isElsewhere, readAt: Date.now() };
  if (MODE !== "desktop") {
    return { ...known, devices: current, hereId: null, desktop: false, folders: null, isLooking: false };
  }

  const here = await thisDevice(listed);
  const otherSessions = listed.find(({ id }) => id === here.id)?.otherSessions ?? [];
  // No page waits for it: the next one has what it finds.
  if (!scan || Date.now() - scan.at > MINUTE) refreshFolders();
  return {
    ...known,
    devices: [{ ...here, otherSessions }, ...current.filter(({ id }) => id !== here.id)],
    hereId: here.id,
    desktop: true,
    folders: { ...foundFolders(projects, areas, scan), workspaces: workspacesDir() },
    isLooking,
  };
}
