import type { ActionResult } from "../../domain/types.ts";
import { MODE } from "../../process/mode.ts";
import { approve, deny, followFolders } from "../../sessions/approvals.ts";
import { approveFolder, isFolderApproval, refuseFolder } from "../../sessions/folder-requests.ts";
import { refreshAndAnswer, refuse } from "./guard.ts";

/** Does what waits for the user's leave on this computer: opens a session, or gives a project its folder. */
export async function approveLaunchAction(approvalId: string): Promise<ActionResult> {
  if (MODE !== "desktop") return refuse("Only the desktop app starts sessions.");
  if (isFolderApproval(approvalId)) {
    const result = await approveFolder(approvalId);
    if (result.ok) await followFolders();
    return refreshAndAnswer(result);
  }
  const result = await approve(approvalId);
  return refreshAndAnswer(
    result.ok ? { ok: true, message: result.message || "Session started" } : refuse(result.error),
  );
}

export async function denyLaunchAction(approvalId: string): Promise<ActionResult> {
  if (isFolderApproval(approvalId)) refuseFolder(approvalId);
  else deny(approvalId);
  return refreshAndAnswer();
}
