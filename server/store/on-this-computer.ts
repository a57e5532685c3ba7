/** What records have on this computer, whichever store keeps them: folders in its configuration, and files. */
import { forgetTask, type Scope } from "../device/bindings.ts";
import { updateDeviceAtOnce } from "../device/config.ts";
import { removeDiffFiles } from "../device/diffs.ts";
import { removeImageFiles } from "../device/images.ts";
import { forgetSessionFiles } from "../device/session-files.ts";
import { diffOf } from "../domain/diffs.ts";
import { MODE } from "../process/mode.ts";

/**
 * Lets `set` keep the folder that a patch gives, if any; it answers why it can't. What is answered here brings back the
 * folder from `before`, for when all else that the patch changes can't be saved.
 */
export function keepFolder(
  folder: string | null | undefined,
  before: string | null,
  set: (folder: string | null) => string | null,
): () => void {
  if (folder === undefined) return () => {};
  if (MODE === "web") throw new Error("Folders are set in the Tavrenly desktop app.");
  const problem = set(folder);
  if (problem) throw new Error(`Can't use the folder ${folder}: ${problem}`);
  return () => set(before);
}

/** For what was just stored in an account as this computer's: without an id there it is given one later. */
export function noteWithoutId(deviceId: string | null | undefined): void {
  if (deviceId || MODE === "web") return;
  updateDeviceAtOnce(({ storedWithoutId = 0 }) => ({ storedWithoutId: storedWithoutId + 1 }));
}

/**
 * Removes what a deleted task leaves: the files of its images, and those of its sessions and their `diffs`. `unneeded`
 * picks those that nothing else names.
 */
export function clearUpAfterTask(
  scope: Scope,
  taskId: number,
  left: { images: string[]; sessionIds: string[]; diffs: unknown[] },
  unneeded = (names: string[]) => names,
): void {
  const patches = left.diffs.map((diff) => diffOf(diff)?.patchId).filter((id) => typeof id === "string");
  removeImageFiles(unneeded(left.images));
  removeDiffFiles(unneeded(left.sessionIds), unneeded(patches));
  forgetSessionFiles(left.sessionIds);
  forgetTask(scope, taskId);
}
