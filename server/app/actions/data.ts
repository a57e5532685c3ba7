import { errorText } from "../../device/failures.ts";
import type { ActionResult } from "../../domain/types.ts";
import { clearApprovals } from "../../sessions/approvals.ts";
import { deleteCopy, resetData, restoreCopy } from "../../store/whole-plan/plan-in-use.ts";
import { refreshAndAnswer, refuse } from "./guard.ts";

const GONE = "That copy isn't there any more.";

export async function resetDataAction(kind: "sample" | "empty"): Promise<ActionResult> {
  if (kind !== "sample" && kind !== "empty") return refuse("Pick the sample data or an empty start.");
  return replacing(() => resetData(kind));
}

export async function restoreCopyAction(id: string): Promise<ActionResult> {
  if (typeof id !== "string") return refuse(GONE);
  return replacing(() => restoreCopy(id), "Copy put back");
}

export async function deleteCopyAction(id: string): Promise<ActionResult> {
  if (typeof id !== "string") return refuse(GONE);
  try {
    await deleteCopy(id);
  } catch (failure) {
    return refuse(errorText(failure));
  }
  return refreshAndAnswer({ ok: true, message: "Copy deleted" });
}

/** A replacement that failed may have made its copy first, and the page lists the copies. */
async function replacing(replace: () => Promise<void>, message?: string): Promise<ActionResult> {
  try {
    await replace();
    // Another task may have the number of the one that an agent asked for.
    clearApprovals();
  } catch (failure) {
    return refreshAndAnswer(refuse(errorText(failure)));
  }
  return refreshAndAnswer({ ok: true, message });
}
