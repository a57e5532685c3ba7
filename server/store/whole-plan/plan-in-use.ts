import { requirePlannerAccess, usesCloud } from "../../account/connection.ts";
import { deviceConfig } from "../../device/config.ts";
import { MODE } from "../../process/mode.ts";
import { oncePerRequest } from "../../process/request.ts";
import { deleteLocalCopy, localCopies, localSummary, resetLocal, restoreLocal } from "../local/copies.ts";
import { patiently, planNumber } from "../local/db.ts";
import { listSessions } from "../local/sessions.ts";

/** What the settings do with a plan as a whole, to the one that is in use at each call. */
async function inPlan<Result>(
  inAccount: (account: typeof import("./account-copies.ts")) => Promise<Result>,
  here: () => Result,
): Promise<Result> {
  // A planner without an account doesn't carry the cloud's client.
  return (await usesCloud()) ? inAccount(await import("./account-copies.ts")) : patiently(here);
}

/** Another text once the numbers of tasks and activities may belong to others: those of another account, too. */
export const planInWindow = oncePerRequest(async () =>
  (await usesCloud()) ? (await requirePlannerAccess()).user.id : String(await patiently(() => planNumber())),
);

export const dataSummary = () => inPlan((account) => account.accountSummary(), localSummary);
export const recordedSessions = () =>
  inPlan(
    (account) => account.accountSessions(),
    () => listSessions().length,
  );
export const dataCopies = () => inPlan((account) => account.accountCopies(), localCopies);
export const resetData = (kind: "sample" | "empty") =>
  inPlan(
    (account) => account.resetAccount(kind),
    () => resetLocal(kind),
  );
export const restoreCopy = (id: string) =>
  inPlan(
    (account) => account.restoreAccountCopy(id),
    () => restoreLocal(id),
  );
export const deleteCopy = (id: string) =>
  inPlan(
    (account) => account.deleteAccountCopy(id),
    () => deleteLocalCopy(id),
  );

/**
 * Decides whose folders are right when the last server was killed while it replaced this computer's plan. Opening that
 * does it, but in an account it may stay closed for long, and folders change meanwhile.
 */
export async function settleFolders(): Promise<void> {
  if (MODE === "web" || !deviceConfig().replaced) return;
  try {
    await patiently(planNumber);
  } catch (failure) {
    console.error("[ombrisk] this computer's plan can't be opened", failure);
  }
}
