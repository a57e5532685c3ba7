import { redirect } from "next/navigation";
import { authState } from "../account/connection.ts";
import { nextStep } from "../account/routing.ts";
import { isNobodyIn } from "../account/scope.ts";
import { errorText } from "../device/failures.ts";
import { MODE } from "../process/mode.ts";
import { planInWindow } from "../store/whole-plan/plan-in-use.ts";
import { stateVersion } from "./data/app-state.ts";
import { pagePlan } from "./data/page-plan.ts";

/** The sign-in page that stands between the caller and the planner, or none. Routes answer 401 when there is one. */
export async function signInStep(): Promise<string | null> {
  const state = await authState();
  if (isNobodyIn(state)) return "/login";
  return state || MODE === "web" ? nextStep(state) : null;
}

/**
 * Lets only those pass who may see the planner. The layout awaits it, and so does every planner page before it
 * reads anything: the framework doesn't run the layout again when the user moves between its pages.
 */
export async function plannerGate(): Promise<void> {
  const step = await orSayWhy(signInStep);
  if (step) redirect(step);
  // These are never kept: their signs of life don't count as a change.
  void pagePlan.devices().catch(() => {});
  // Read before the plan: should that change meanwhile, the page finds out that it is old.
  await orSayWhy(stateVersion);
  // A record of the next plan is then refused at worst, never taken for one of this.
  await orSayWhy(planInWindow);
}

/** Who is signed in, for the pages of signing in: where nobody can tell, they say so and offer to sign out. */
export const visitor = () => orSayWhy(authState);

/** The framework keeps a failure's message from the browser, but not its digest: the page in its place shows that. */
export async function orSayWhy<T>(read: () => Promise<T>): Promise<T> {
  try {
    return await read();
  } catch (failure) {
    const why = errorText(failure);
    throw Object.assign(new Error(why, { cause: failure }), { digest: why });
  }
}
