import { randomUUID } from "node:crypto";
import { randomId } from "../../device/random-id.ts";
import { cloudClient, mustSucceed, rowOf, WHOLE_PLAN } from "../cloud/frame.ts";
import {
  chainsOf,
  type Id,
  type NewIds,
  noIds,
  PLAN_TABLES,
  type PlanRows,
  relinked,
} from "../records/plan.ts";
import type { Columns } from "../records/table.ts";

type Rest = { settings?: Columns[]; preferences?: Columns[] };

/** Puts a plan in the place of the account's, all at once, and answers the ids that its rows got there. */
export async function sendPlan(
  plan: PlanRows,
  reason: "sample" | "empty",
  { onlyIfEmpty = false, bind, ...rest }: Rest & { onlyIfEmpty?: boolean; bind?: (ids: NewIds) => void } = {},
): Promise<NewIds> {
  const cloud = await cloudClient();
  const numbered = PLAN_TABLES.filter(
    (table) => !["areas", "projects", "sessions", "attachments"].includes(table),
  );
  const amounts = Object.fromEntries(numbered.map((table) => [table, plan[table].length]));
  const arrival = randomUUID();
  const numbers = (await rowOf(cloud.rpc("begin_arrival", { arrival, amounts }))) as unknown as Record<
    string,
    number[]
  >;
  const ids = noIds();
  const rows: Record<string, Columns[]> = {};
  for (const table of PLAN_TABLES) {
    rows[table] = relinked(plan, table, ids).map((row) => {
      const id: Id =
        table === "areas" || table === "projects"
          ? randomUUID()
          : table === "sessions"
            ? randomId()
            : table === "attachments"
              ? String(row.id)
              : numbers[table]!.shift()!;
      ids[table].set(row.id ?? row, id);
      return { ...row, id };
    });
  }
  const before = new Map(chainsOf(plan, ids));
  rows.projects = rows.projects!.map((row) => ({
    ...row,
    after_project_id: before.get(row.id as Id) ?? null,
  }));

  for (const [table, all] of Object.entries({ ...rows, ...rest })) {
    for (const records of batchesOf(all as Columns[])) {
      await mustSucceed(cloud.from("arrivals").insert({ id: arrival, plan_table: table, records }));
    }
  }
  // An answer that gets lost costs no folder.
  bind?.(ids);
  const patient = await cloudClient(WHOLE_PLAN);
  await mustSucceed(patient.rpc("take_in", { arrival, reason, only_if_empty: onlyIfEmpty }));
  return ids;
}

const MOST_ROWS = 500;
const MOST_BYTES = 1_000_000;

/** What the service takes in one request: a few long descriptions are as much as hundreds of tasks. */
function batchesOf(rows: Columns[]): Columns[][] {
  const batches: Columns[][] = [];
  let left = 0;
  for (const row of rows) {
    const size = Buffer.byteLength(JSON.stringify(row));
    if (size > left || batches.at(-1)!.length === MOST_ROWS) {
      batches.push([]);
      left = MOST_BYTES;
    }
    batches.at(-1)!.push(row);
    left -= size;
  }
  return batches;
}
