import { requirePlannerAccess, usesCloud } from "../../account/connection.ts";
import { oncePerRequest } from "../../process/request.ts";
import * as localCopies from "../local/copies.ts";
import { patiently, planNumber } from "../local/db.ts";

/** The plan that the settings sum up, start over and put back: the one that is in use at each call. */
async function planInUse() {
  if (await usesCloud()) throw new Error("This version of Tavrenly can't reach the plan of an account.");
  return localCopies;
}

const inPlan = async <T>(work: (plan: typeof localCopies) => T) => {
  const plan = await planInUse();
  return patiently(() => work(plan));
};

/** Another text once the numbers of tasks and activities may belong to others: those of another account, too. */
export const planInWindow = oncePerRequest(async () =>
  (await usesCloud()) ? (await requirePlannerAccess()).user.id : String(await patiently(() => planNumber())),
);

export const dataSummary = () => inPlan((plan) => plan.localSummary());
export const dataCopies = () => inPlan((plan) => plan.localCopies());
export const resetData = (kind: "sample" | "empty") => inPlan((plan) => plan.resetLocal(kind));
export const restoreCopy = (id: string) => inPlan((plan) => plan.restoreLocal(id));
export const deleteCopy = (id: string) => inPlan((plan) => plan.deleteLocalCopy(id));
