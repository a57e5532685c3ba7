import { requirePlannerAccess } from "../../account/connection.ts";
import { isUuid } from "../../device/random-id.ts";
import { toStamp } from "../../domain/dates.ts";
import type { DataCopy, DataSummary } from "../../domain/types.ts";
import { inTurn } from "../../process/in-turn.ts";
import { cloudClient, countOf, mustSucceed, rowsOf, WHOLE_PLAN } from "../cloud/frame.ts";
import { emptyPlan, samplePlan } from "../sample-plan.ts";
import { sendPlan } from "./fill-account.ts";

const GONE = "That copy isn't there any more.";

const countIn = async (table: string) => {
  const cloud = await cloudClient();
  return countOf(cloud.from(table).select("*", { count: "exact", head: true }));
};

export async function accountSummary(): Promise<DataSummary> {
  const counts = ["areas", "projects", "tasks", "events"].map(countIn);
  const [areas, projects, tasks, events] = await Promise.all(counts);
  return { areas: areas!, projects: projects!, tasks: tasks!, events: events! };
}

export const accountSessions = () => countIn("sessions");

/** Newest first. */
export async function accountCopies(): Promise<DataCopy[]> {
  const cloud = await cloudClient();
  const copies = cloud
    .from("account_copies")
    .select("id, created_at, reason, areas, projects, tasks, events");
  return (await rowsOf(copies.order("created_at", { ascending: false }))).map(
    ({ created_at: at, ...copy }) => ({ ...copy, at: toStamp(new Date(String(at))) }) as DataCopy,
  );
}

/** Starts over with the sample plan or with nothing but the areas. The present plan stays as a copy. */
export async function resetAccount(reason: "sample" | "empty"): Promise<void> {
  await oneByOne(async () => {
    const plan = await sendPlan(reason === "sample" ? sample() : emptyPlan());
    await plan.takeIn(reason);
  });
}

/** An account gets none of the sample's done-when items and reports. */
function sample() {
  const plan = samplePlan();
  return { ...plan, tasks: plan.tasks.map((task) => ({ ...task, done_when: [] })), reports: [] };
}

/** Brings a copy's plan back. The database keeps the present one as a copy. */
export async function restoreAccountCopy(id: string): Promise<void> {
  if (!isUuid(id)) throw new Error(GONE);
  await oneByOne(async () => {
    const [before] = await accountCopies();
    const cloud = await cloudClient(WHOLE_PLAN);
    try {
      await mustSucceed(cloud.rpc("restore_account_copy", { copy_id: id }));
    } catch (failure) {
      // Only the answer may have got lost: then the plan from before is a copy by now.
      const [newest] = await accountCopies().catch(() => []);
      if (newest?.reason !== "restore" || newest.id === before?.id) throw failure;
    }
  });
}

export async function deleteAccountCopy(id: string): Promise<void> {
  if (!isUuid(id)) throw new Error(GONE);
  const cloud = await cloudClient();
  await mustSucceed(cloud.from("account_copies").delete().eq("id", id));
}

/** Two windows may ask for another plan at the same moment: what both fill in would be mixed. */
export const oneByOne = async <Result>(work: () => Promise<Result>): Promise<Result> =>
  inTurn("account-plan", (await requirePlannerAccess()).user.id, work);
