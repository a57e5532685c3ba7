/** What records have on this computer, whichever store keeps them: folders in its configuration, and files. */
import { forgetTask, type Scope } from "../device/config.ts";
import { removeDiffFiles } from "../device/diffs.ts";
import { removeImageFiles } from "../device/images.ts";
import { forgetSessionFiles } from "../device/session-files.ts";
import { diffOf } from "../domain/diffs.ts";
import { MODE } from "../process/mode.ts";

/** Lets `set` keep the folder that a patch gives, if any. It answers why it can't. */
export function keepFolder(
  folder: string | null | undefined,
  set: (folder: string | null) => string | null,
): void {
  if (folder === undefined) return;
  if (MODE === "web") throw new Error("Folders are set in the Tavrenly desktop app.");
  const problem = set(folder);
  if (problem) throw new Error(`Can't use the folder ${folder}: ${problem}`);
}

/** Removes what a deleted task leaves: the files of its images, and those of its sessions and their `diffs`. */
export function clearUpAfterTask(
  scope: Scope,
  taskId: number,
  left: { images: string[]; sessionIds: string[]; diffs: unknown[] },
): void {
  const patches = left.diffs.map((diff) => diffOf(diff)?.patchId).filter((id) => typeof id === "string");
  removeImageFiles(left.images);
  removeDiffFiles(left.sessionIds, patches);
  forgetSessionFiles(left.sessionIds);
  forgetTask(scope, taskId);
}
