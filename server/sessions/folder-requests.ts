import { errorText } from "../device/failures.ts";
import { folderProblem } from "../device/folders.ts";
import type { ActionResult, FolderRequest } from "../domain/types.ts";
import { linkFolder, linkWorkspace } from "../folders/links.ts";
import { processWide } from "../process/process-wide.ts";
import { store } from "../store/facade.ts";
import { deciding, type FromElsewhere, takeUp, tellDecision } from "./from-elsewhere.ts";
import { type Held, heldFor, isOver, keepWaiting, pendingIn, type Requester, take } from "./held.ts";

const HALF_HOUR = 30 * 60_000;

type Target = FolderRequest["target"];

/** A folder that an agent wants for a project, an area or a task on this computer. */
export type FolderApproval = Held & { target: Target; name: string; folder: string };

const folderApprovals = processWide("folder-approvals", () => new Map<string, FolderApproval>());

const GONE: Record<Target["kind"], string> = {
  project: "That project is gone.",
  area: "That area is gone.",
  task: "That task is gone.",
};

/** Asks the user of this computer for the folder; answers why it can't be asked for. */
export async function askForFolder(
  target: Target,
  folder: string,
  from: Requester,
  request?: FromElsewhere,
): Promise<FolderApproval | string> {
  const name = await targetName(target);
  if (name === null) return GONE[target.kind];
  const problem = folderProblem(folder);
  if (problem) return `${folder} can't be a folder on this computer: ${problem}`;
  for (const earlier of [...folderApprovals.values()]) {
    if (earlier.target.kind !== target.kind || earlier.target.id !== target.id) continue;
    folderApprovals.delete(earlier.id);
    settle(earlier, "failed", "A newer request for the same folder replaced it");
  }
  const approval = { ...heldFor(HALF_HOUR, from, request), target, name, folder };
  folderApprovals.set(approval.id, approval);
  return approval;
}

async function targetName({ kind, id }: Target): Promise<string | null> {
  if (kind === "project") return (await store.getProject(id))?.name ?? null;
  if (kind === "area") {
    const area = await findArea(id);
    return area && `${area.name}'s workspace`;
  }
  const task = await findTask(id);
  return task && `${task.key} ${task.title}`;
}

const findArea = async (id: string) => (await store.listAreas()).find((area) => area.id === id) ?? null;
const findTask = async (id: string) => (/^\d+$/.test(id) ? store.getTask(Number(id)) : null);

export const pendingFolderApprovals = (): FolderApproval[] => pendingIn(folderApprovals);

export const clearFolderApprovals = () => folderApprovals.clear();

export const isFolderApproval = (id: string): boolean => folderApprovals.has(id);

/** Gives the project, area or task its folder, as the user allowed. */
export async function approveFolder(id: string): Promise<ActionResult> {
  const approval = take(folderApprovals, id);
  if (!approval || isOver(approval)) {
    return { ok: false, error: "That request expired. Ask for the folder again." };
  }
  const problem = await deciding(approval.requestId, async () => {
    const problem = await setFolder(approval).catch(errorText);
    settle(approval, problem ? "failed" : "done", problem ?? "Set on the computer");
    return problem;
  });
  if (problem) return { ok: false, error: problem };
  return { ok: true, message: `${approval.name} uses ${approval.folder} here now` };
}

export function refuseFolder(id: string): void {
  const approval = take(folderApprovals, id);
  if (approval) settle(approval, "refused", "Refused on the computer");
}

/** Answers why it can't be. */
async function setFolder({ target: { kind, id }, folder }: FolderApproval): Promise<string | null> {
  const problem = folderProblem(folder);
  if (problem) return problem;
  if (kind === "area") {
    const area = await findArea(id);
    return area ? linkWorkspace(area, folder) : "The area is gone.";
  }
  if (kind === "project") {
    const project = await store.getProject(id);
    if (!project) return "The project is gone.";
    await linkFolder(project, folder);
  } else {
    const task = await findTask(id);
    if (!task) return "The task is gone.";
    await store.updateTask(task.id, { folder });
  }
  return null;
}

function settle({ requestId }: Pick<FolderApproval, "requestId">, status: string, note: string): void {
  if (requestId) tellDecision({ of: "folder", requestId, status, note });
}

/** Holds for the user what was asked of this computer since the last look. Answers whether anything waited. */
export async function takeFolderRequests(deviceId: string): Promise<boolean> {
  const requests = await store.listFolderRequests({ deviceId, status: ["pending"] });
  keepWaiting(folderApprovals, requests);
  await takeUp("folder", requests, async ({ target, folder, requestedVia }, asked) => {
    const from = requestedVia === "agent" ? "agentElsewhere" : "elsewhere";
    const held = await askForFolder(target, folder, from, asked);
    if (typeof held === "string") settle(asked, "failed", held);
  });
  return requests.length > 0;
}
