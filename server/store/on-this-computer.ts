/** What records have on this computer, whichever store keeps them: folders in its configuration, and files. */
import { forgetTask, type Scope } from "../device/bindings.ts";
import { updateDeviceAtOnce } from "../device/config.ts";
import { removeDiffFiles } from "../device/diffs.ts";
import { removeImageFiles } from "../device/images.ts";
import { forgetSessionFiles } from "../device/session-files.ts";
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

/** What records name of the files beside the plan: images, the folders' states as sessions found them, and diffs. */
export type NamedFiles = Record<"images" | "sessions" | "patches", string[]>;

/** Removes what a deleted task leaves, and of its files those that no copy of the plan names. */
export function clearUpAfterTask(
  scope: Scope,
  taskId: number,
  sessionIds: string[],
  { images, sessions, patches }: NamedFiles,
): void {
  removeImageFiles(images);
  removeDiffFiles(sessions, patches);
  forgetSessionFiles(sessionIds);
  forgetTask(scope, taskId);
}
