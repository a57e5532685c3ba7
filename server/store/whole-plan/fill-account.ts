import { randomId } from "../../device/random-id.ts";
import { chunksOf, cloudClient, mustSucceed, rowOf, rowsOf, WRITES_AT_ONCE } from "../cloud/frame.ts";
import {
  chainsOf,
  type Id,
  type NewIds,
  noIds,
  PLAN_TABLES,
  type PlanRows,
  type PlanTable,
  relinked,
} from "../records/plan.ts";
import type { Columns } from "../records/table.ts";

/** Adds a plan to the account, and answers the ids that its rows got there. */
export async function fillAccount(plan: PlanRows): Promise<NewIds> {
  const ids = noIds();
  for (const table of PLAN_TABLES) await add(table, relinked(plan, table, ids), ids[table]);
  await sideBySide(chainsOf(plan, ids), async ([project, before]) => {
    const cloud = await cloudClient();
    await mustSucceed(cloud.from("projects").update({ after_project_id: before }).eq("id", project));
  });
  return ids;
}

async function add(table: PlanTable, rows: Columns[], ids: Map<unknown, Id>): Promise<void> {
  if (table === "areas") {
    const added = await insert(table, rows.map(withoutId), "id, key");
    const byKey = new Map(added.map(({ id, key }) => [key, String(id)]));
    for (const { id, key } of rows) ids.set(id, byKey.get(key)!);
  } else if (table === "projects") {
    await sideBySide(rows, async (row) => {
      const cloud = await cloudClient();
      const project = { ...withoutId(row), after_project_id: null };
      ids.set(row.id, String((await rowOf(cloud.from(table).insert(project).select("id").single()))!.id));
    });
  } else if (table === "sessions" || table === "attachments") {
    // An image's id is also in the name of its file.
    for (const { id } of rows) ids.set(id, table === "sessions" ? randomId() : String(id));
    await insert(
      table,
      rows.map((row) => ({ ...row, id: ids.get(row.id) })),
    );
  } else {
    // The database counts the keys that tasks bring along once it has them: only then does it know which are free.
    for (const some of [rows.filter(({ key }) => key !== ""), rows.filter(({ key }) => key === "")]) {
      const added = await insert(table, some.map(withoutId));
      // They get rising numbers in the order in which they were sent, but may come back in another.
      const numbers = added.map(({ id }) => Number(id)).sort((a, b) => a - b);
      for (const [at, { id }] of some.entries()) ids.set(id, numbers[at]!);
    }
  }
}

const withoutId = ({ id, ...row }: Columns): Columns => row;

async function insert(table: PlanTable, rows: Columns[], answered = "id"): Promise<Columns[]> {
  const added: Columns[] = [];
  for (const batch of batchesOf(rows)) {
    const cloud = await cloudClient();
    added.push(...(await rowsOf(cloud.from(table).insert(batch).select(answered))));
  }
  return added;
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

/** Ends once all have ended, also when one fails: nothing may arrive after the account has its own plan back. */
async function sideBySide<Item>(items: Item[], write: (item: Item) => Promise<void>): Promise<void> {
  for (const some of chunksOf(items, WRITES_AT_ONCE)) {
    const failed = (await Promise.allSettled(some.map(write))).find(({ status }) => status === "rejected");
    if (failed) throw (failed as PromiseRejectedResult).reason;
  }
}
