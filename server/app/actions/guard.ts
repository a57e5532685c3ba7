import { headers } from "next/headers.js";
import { requirePlannerAccess, usesCloud } from "../../account/connection.ts";
import { dataDir } from "../../device/data-dir.ts";
import type { ActionResult } from "../../domain/types.ts";
import { MODE } from "../../process/mode.ts";
import { isUiKey, presentedKey } from "../guard/window-key.ts";

/** Raises unless the request comes from the planner's own window. The hosted service asks for a sign-in instead. */
export async function requireDesktopWindow(): Promise<void> {
  if (MODE === "web") return;
  if (!isUiKey(presentedKey(await headers()))) throw new Error("Only Tavrenly's own window can do that.");
}

/** What every planner action passes before it runs: the route that calls them sees to it. */
export async function guardAction(): Promise<void> {
  await requireDesktopWindow();
  if (await usesCloud()) await requirePlannerAccess();
}

/** The answer of an action that changed what the page shows: the page reads its data again. */
export function refreshAndAnswer<Answer extends object = ActionResult>(
  answer = { ok: true } as Answer,
): Answer & { refresh: true } {
  return { ...answer, refresh: true };
}

export const refuse = (error: string): ActionResult => ({ ok: false, error });

/** Arguments come from a page as it sent them. */
export const areTexts = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((item) => typeof item === "string");

/** Whether something couldn't be stored since what it belongs to was deleted meanwhile. */
export const isOfDeleted = (failure: unknown) =>
  failure instanceof Error && /foreign key/i.test(failure.message);

/** What the user reads of a failure. Of the disk, the system and the database speak in words for developers. */
export function errorText(failure: unknown): string {
  if (!(failure instanceof Error)) return String(failure);
  if (isOfDeleted(failure)) return "What this belongs to has just been deleted.";
  const code = "code" in failure ? String(failure.code) : "";
  if (/^(ENOSPC|SQLITE_FULL|SQLITE_IOERR_SHMSIZE)$/.test(code)) {
    return "The disk is full. Make room on it, then try again.";
  }
  if (/^SQLITE_(CORRUPT|NOTADB)/.test(code)) {
    return `The file of your plan is damaged. To go back to a copy, stop Tavrenly, move all files that begin with ombrisk.db out of ${dataDir()} and give the copy the name ombrisk.db.`;
  }
  if (/^(EROFS|SQLITE_(READONLY|CANTOPEN|IOERR))/.test(code)) {
    return `Tavrenly can't write to your plan's folder, ${dataDir()}.`;
  }
  return failure.message;
}
