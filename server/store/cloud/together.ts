import { createHash, randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import { isSilence } from "../../account/silence.ts";
import { oncePerRequest, receiptOfRequest } from "../../process/request.ts";
import type { Store, StoreFacade, Write } from "../contract.ts";
import type { Columns } from "../records/table.ts";
import { cloudClient, rowsOf, withFreeKeys } from "./frame.ts";

/** A change of rows, as `save_together` takes it. */
type Step = {
  table: string;
  /** Columns that get the id of what another step of the same change added, by its place among them. */
  of?: Record<string, number>;
  /** Answers whole rows rather than their ids. */
  whole?: true;
} & (
  | { add: Columns }
  | {
      set: Columns;
      /** Raises numbers by as much. */
      more?: Record<string, number>;
      where: Columns;
      /** Without such a row nothing at all is saved. */
      must?: true;
    }
  | { remove: Columns }
);

type Rows = [Columns[], ...Columns[][]];

/** What an operation changes once all that it needs is read. */
export type Change<Answer> = {
  steps: Step[];
  /** Of the rows of each step. */
  answer?: (rows: Rows) => Answer;
  /** What changes on this computer as well, right before the account. It answers how to take that back. */
  here?: () => () => void;
};

/** What several operations read once: none of them sees yet what those before it write. */
export type Shared = <Read>(name: string, read: () => Promise<Read>) => Promise<Read>;

type Named<Name extends Write[0]> = (
  shared: Shared,
  ...input: Parameters<StoreFacade[Name]>
) => Promise<Change<Awaited<ReturnType<StoreFacade[Name]>>>>;

export type Changes = { [Name in Write[0]]: Named<Name> };

/** In milliseconds. The database may still be at work on what got no answer, and a line that broke takes a while. */
const PATIENCE = 15_000;
const LONGEST_BREAK = 5_000;

/** How often the request has made each change. Made twice, it is meant twice. */
const timesMade = oncePerRequest(async () => new Map<string, number>());

/**
 * What got no answer is sent again, here or by the page that asked for the `change`. By its id the account knows what it
 * has saved already, or is still saving.
 */
async function send(steps: Step[], change: unknown = steps): Promise<Columns[][]> {
  const [receipt, made] = await Promise.all([receiptOfRequest(), timesMade()]);
  const name = JSON.stringify(change);
  const times = made.get(name) ?? 0;
  made.set(name, times + 1);
  const save = createHash("sha256")
    .update(`${receipt || randomUUID()} ${times} ${name}`)
    .digest("hex")
    .slice(0, 32);
  const end = performance.now() + LONGEST_BREAK;
  const cloud = await cloudClient(PATIENCE);
  while (true) {
    try {
      return (await rowsOf(cloud.rpc("save_together", { save, steps }))) as unknown as Columns[][];
    } catch (failure) {
      if (!isSilence(failure) || performance.now() > end) {
        // What was refused wasn't made, and may be tried again.
        made.set(name, times);
        throw failure;
      }
    }
    await sleep(200);
  }
}

/** Adds one row, and answers it as it is stored. It isn't there twice either when an answer gets lost. */
export async function addRow(table: string, add: Columns): Promise<Columns> {
  const [added] = await send([{ table, add, whole: true }]);
  return added![0]!;
}

/** A row that is put back from a copy at that moment goes too. A plain `delete` would wait for it, and not see it. */
export async function removeRow(table: string, id: string | number): Promise<void> {
  await send([{ table, remove: { id } }]);
}

/** Writes over what was `seen` of a row alone, else it fails with `Outdated`. */
export async function replaceIn(table: string, id: number, seen: Columns, set: Columns): Promise<void> {
  await send([{ table, set, where: { id, ...seen }, must: true }]);
}

/** Saves all of the changes in one step, or none. */
async function save(changes: readonly Change<unknown>[], writes: readonly Write[]): Promise<unknown[]> {
  const steps: Step[] = [];
  const places = changes.map((change) => {
    const place = steps.length;
    const absolute = ([column, at]: [string, number]) => [column, place + at];
    for (const { of = {}, ...step } of change.steps) {
      steps.push({ ...step, of: Object.fromEntries(Object.entries(of).map(absolute)) } as Step);
    }
    return place;
  });
  const undo: (() => void)[] = [];
  try {
    for (const { here } of changes) if (here) undo.push(here());
    const rows = steps.length > 0 ? await send(steps, writes) : [];
    return changes.map(({ steps, answer }, at) =>
      answer?.(rows.slice(places[at], places[at]! + steps.length) as Rows),
    );
  } catch (failure) {
    for (const back of undo) back();
    throw failure;
  }
}

/** The operations that can be one step with others, and `together`, which makes them so. */
export function joinable(changes: Changes): Pick<Store, Write[0] | "together"> {
  const attempt = async (writes: readonly Write[]) => {
    const reads = new Map<string, Promise<unknown>>();
    const shared = (name: string, read: () => Promise<unknown>) => {
      if (!reads.has(name)) reads.set(name, read());
      return reads.get(name)!;
    };
    const planned: Change<unknown>[] = [];
    for (const [name, ...input] of writes) {
      planned.push(
        await (changes[name] as (...input: unknown[]) => Promise<Change<unknown>>)(shared, ...input),
      );
    }
    return save(planned, writes);
  };
  const together = (...writes: Write[]) => withFreeKeys(() => attempt(writes));
  const alone = Object.keys(changes).map((name) => [
    name,
    async (...input: unknown[]) => (await together([name, ...input] as unknown as Write))[0],
  ]);
  return { ...Object.fromEntries(alone), together };
}
