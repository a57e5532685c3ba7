import { authState } from "../../account/connection.ts";
import { MODE } from "../../process/mode.ts";
import { hasOwnPlan } from "../../store/whole-plan/legacy.ts";
import { pagePlan } from "./page-plan.ts";

/** Whether this computer keeps a plan that could move into the account: with the first task there it no longer can. */
export async function canMovePlan(): Promise<boolean> {
  if (MODE !== "desktop" || !(await authState())) return false;
  const [projects, tasks] = await Promise.all([pagePlan.projects(), pagePlan.tasks()]);
  return projects.length + tasks.length === 0 && hasOwnPlan();
}
