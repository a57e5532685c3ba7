import { usesCloud } from "../../account/connection.ts";
import { signOut } from "../../account/sign-out.ts";
import { updateDevice } from "../../device/config.ts";
import { errorText } from "../../device/failures.ts";
import type { ActionResult } from "../../domain/types.ts";
import { MODE } from "../../process/mode.ts";
import { clearApprovals } from "../../sessions/approvals.ts";
import { deleteCopy, resetData, restoreCopy } from "../../store/whole-plan/plan-in-use.ts";
import { refreshAndAnswer, refuse, textOf } from "./guard.ts";

const NO_ACCOUNT = "Sign in to Tavrenly Cloud first.";

export async function resetDataAction(kind: "sample" | "empty"): Promise<ActionResult> {
  if (kind !== "sample" && kind !== "empty") return refuse("Pick the sample data or an empty start.");
  return replacing(() => resetData(kind));
}

export async function restoreCopyAction(id: string): Promise<ActionResult> {
  return replacing(() => restoreCopy(textOf(id)), "Copy put back");
}

export async function deleteCopyAction(id: string): Promise<ActionResult> {
  try {
    await deleteCopy(textOf(id));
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

/** Goes on without the account, with all that it holds. Other computers stay signed in. */
export async function moveToThisComputerAction(): Promise<ActionResult> {
  if (MODE !== "desktop") return refuse("Move it from the desktop app on the computer that should keep it.");
  if (!(await usesCloud())) return refuse(NO_ACCOUNT);
  try {
    const { moveToThisComputer } = await import("../../store/whole-plan/move.ts");
    await moveToThisComputer();
  } catch (failure) {
    return refuse(errorText(failure));
  }
  // Before the sign-out, after which every window would ask for a sign-in.
  updateDevice({ withoutAccount: true });
  await signOut();
  return { ok: true, redirect: "/today" };
}

/** Moves what this computer keeps without an account into the account. */
export async function importLegacyAction(): Promise<ActionResult> {
  if (MODE !== "desktop") return refuse("Move it from the desktop app on the computer that has it.");
  if (!(await usesCloud())) return refuse(NO_ACCOUNT);
  try {
    const { importLegacy } = await import("../../store/whole-plan/import.ts");
    const { tasks, projects, areas } = await importLegacy();
    const message = `Moved ${tasks} tasks, ${projects} projects and ${areas} areas to your account`;
    return refreshAndAnswer({ ok: true, message });
  } catch (failure) {
    // Without an answer the plan may be there all the same.
    return refreshAndAnswer(refuse(errorText(failure)));
  }
}
