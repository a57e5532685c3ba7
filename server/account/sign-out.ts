import { deviceConfig } from "../device/config.ts";
import { forgetSessionFiles } from "../device/session-files.ts";
import { revokeAllSessionTokens } from "../device/tokens.ts";
import type { ActionResult } from "../domain/types.ts";
import { MODE } from "../process/mode.ts";

import { authState, supabase } from "./connection.ts";
import { refusedBy } from "./refusals.ts";
import { signInNews } from "./sign-in-news.ts";

/** Agents that work here for the account reach the plan no more, and nothing that they were started with stays. */
function cutOffAgents(): void {
  forgetSessionFiles(Object.values(deviceConfig().sessionTokens).map(({ sessionId }) => sessionId));
  revokeAllSessionTokens();
  signInNews.tell("ended");
}

/** Ends the sign-in here, whatever the service says. */
export async function signOut(): Promise<ActionResult> {
  if (MODE === "desktop") cutOffAgents();
  const { auth } = await supabase();
  await auth.signOut({ scope: "local" });
  return { ok: true, redirect: "/login" };
}

/** Ends every sign-in of the account. When the service doesn't, this one stays, to try again. */
export async function signOutEverywhere(): Promise<ActionResult> {
  if (!(await authState())) return { ok: true, redirect: "/login" };
  const { auth } = await supabase();
  const { error } = await auth.signOut({ scope: "global" });
  if (error) return refusedBy(error);
  if (MODE === "desktop") cutOffAgents();
  return { ok: true, redirect: "/login" };
}
