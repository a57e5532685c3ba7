import { headers } from "next/headers.js";
import { requirePlannerAccess, usesCloud } from "../../account/connection.ts";
import { isSilence } from "../../account/silence.ts";
import { errorText } from "../../device/failures.ts";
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

/** For what couldn't be saved. Where the account gave no answer, the page sends typed texts again by itself. */
export function refuseFor(failure: unknown): ActionResult {
  if (isSilence(failure)) throw failure;
  return refuse(errorText(failure));
}

/** Arguments come from a page as it sent them. */
export const textOf = (value: unknown) => (typeof value === "string" ? value : "");

export const areTexts = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((item) => typeof item === "string");
