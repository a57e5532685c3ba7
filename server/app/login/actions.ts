"use server";

import { redirect } from "next/navigation";
import { authState } from "../../account/connection.ts";
import { nextStep } from "../../account/routing.ts";
import { updateDevice } from "../../device/config.ts";
import { MODE } from "../../process/mode.ts";
import { requireDesktopWindow } from "../actions/guard.ts";

/** The plan stays on this computer until the user signs in. */
export async function continueWithoutAccountAction(): Promise<void> {
  await requireDesktopWindow();
  const state = await authState();
  if (state || MODE === "web") redirect(nextStep(state) ?? "/today");
  updateDevice({ withoutAccount: true });
  redirect("/today");
}
