import type { ActionResult } from "../domain/types.ts";
import { MODE } from "../process/mode.ts";
import { requirePlannerAccess, supabase } from "./connection.ts";
import { cutOffAgents } from "./cut-off.ts";
import { signedOutHere } from "./ended-sign-in.ts";
import { leaveSignIn } from "./left-sign-ins.ts";
import { refusedBy } from "./refusals.ts";
import { rememberNext } from "./routing.ts";

/** Ends the sign-in here, whatever the service says. */
export async function signOut(): Promise<ActionResult> {
  const { endSignIn } = await import("./client.ts");
  // What a link left for the window was for whoever leaves.
  rememberNext(null);
  try {
    if (MODE === "desktop") cutOffAgents();
  } finally {
    await endSignIn();
  }
  signedOutHere();
  return { ok: true, redirect: "/login" };
}

/** Ends every sign-in of the account. When the service doesn't, this one stays, to try again. */
export async function signOutEverywhere(): Promise<ActionResult> {
  const { sessionId } = await requirePlannerAccess();
  const { auth } = await supabase();
  const { error } = await auth.signOut({ scope: "global" });
  if (error) return refusedBy(error);
  leaveSignIn(sessionId);
  if (MODE === "desktop") cutOffAgents();
  signedOutHere();
  return { ok: true, redirect: "/login" };
}
