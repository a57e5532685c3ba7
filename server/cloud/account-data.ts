import * as localCopies from "../store/copies.ts";
import { usesCloud } from "./connection.ts";

/** The plan that the settings sum up, start over and put back: the one that is in use at each call. */
async function planInUse() {
  if (await usesCloud()) throw new Error("This version of Tavrenly can't reach the plan of an account.");
  return localCopies;
}

export const dataSummary = async () => (await planInUse()).localSummary();
export const dataCopies = async () => (await planInUse()).localCopies();
export const resetData = async (kind: "sample" | "empty") => (await planInUse()).resetLocal(kind);
export const restoreCopy = async (id: string) => (await planInUse()).restoreLocal(id);
export const deleteCopy = async (id: string) => (await planInUse()).deleteLocalCopy(id);
