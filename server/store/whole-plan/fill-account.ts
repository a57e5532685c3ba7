import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import { isSilence } from "../../account/silence.ts";
import { randomId } from "../../device/random-id.ts";
import { cloudClient, mustSucceed, rowOf, rowsOf, WHOLE_PLAN } from "../cloud/frame.ts";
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

/** A plan that waits in the account's database for its turn. Nothing of the account's own has changed yet. */
export type WaitingPlan = {
  /** What its rows will be called there. */
  ids: NewIds;
  /** Puts it in the place of the account's plan, which stays as a copy, or does nothing. */
  takeIn(reason: "sample" | "empty", options?: { onlyIfEmpty?: boolean }): Promise<void>;
};

type Rest = { settings?: Columns[]; preferences?: Columns[] };

export async function sendPlan(plan: PlanRows, rest: Rest = {}): Promise<WaitingPlan> {
  const amounts = Object.fromEntries(PLAN_TABLES.map((table) => [table, plan[table].length]));
  // A slow line takes long for what is sent at once, too.
  const cloud = await cloudClient(WHOLE_PLAN);
  const { arrival, numbers } = await overBreaks(async () => {
    // Each time another one: what begins late ends the one that is on its way.
    const arrival = randomUUID();
    return { arrival, numbers: await rowOf(cloud.rpc("begin_arrival", { arrival, amounts })) };
  });
  const { rows, ids } = withIds(plan, numbers as Partial<Record<PlanTable, number[]>>);
  for (const [table, all] of Object.entries({ ...rows, ...rest })) {
    for (const records of batchesOf(all)) {
      // The database takes in once what it got twice.
      await overBreaks(() =>
        mustSucceed(cloud.from("arrivals").insert({ id: arrival, plan_table: table, records })),
      );
    }
  }
  return {
    ids,
    async takeIn(reason, { onlyIfEmpty = false } = {}) {
      let unanswered: unknown;
      await overBreaks(async () => {
        try {
          await mustSucceed(cloud.rpc("take_in", { arrival, reason, only_if_empty: onlyIfEmpty }));
        } catch (failure) {
          if (isSilence(failure)) unanswered = failure;
          const isDone = await isThere(rows).catch(() => null);
          // A plan that is there already is refused as well: as long as nobody knows, that is no refusal.
          if (!isDone) throw (isDone === null && unanswered) || failure;
        }
      });
    },
  };
}

const LONGEST_BREAK = 5_000;

/** Asks again where a line breaks for a moment: one of many requests would end the whole move. */
async function overBreaks<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
  const end = performance.now() + LONGEST_BREAK;
  while (true) {
    try {
      return await ask();
    } catch (failure) {
      if (!isSilence(failure) || performance.now() > end) throw failure;
    }
    await sleep(200);
  }
}

/** The other tables have numbers. */
const NEW_ID: Partial<Record<PlanTable, (row: Columns) => Id>> = {
  areas: () => randomUUID(),
  projects: () => randomUUID(),
  sessions: randomId,
  attachments: ({ id }) => String(id),
};

/** The plan with ids as an account has them: of `numbers` nobody else gets any. */
function withIds(plan: PlanRows, numbers: Partial<Record<PlanTable, number[]>>) {
  const [rows, ids] = [{ ...plan }, noIds()];
  for (const table of PLAN_TABLES) {
    const free = numbers[table]?.values();
    const newId = NEW_ID[table] ?? (() => free!.next().value!);
    rows[table] = relinked(plan, table, ids).map((row) => {
      const id = newId(row);
      ids[table].set(row.id ?? row, id);
      return { ...row, id };
    });
  }
  const before = new Map(chainsOf(plan, ids));
  rows.projects = rows.projects.map((row) => ({
    ...row,
    after_project_id: before.get(row.id as Id) ?? null,
  }));
  return { rows, ids };
}

async function isThere(rows: PlanRows): Promise<boolean> {
  const table = PLAN_TABLES.find((table) => rows[table].length > 0);
  if (!table) return false;
  const cloud = await cloudClient();
  return (await rowsOf(cloud.from(table).select("id").eq("id", rows[table][0]!.id))).length > 0;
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
