import type { SupabaseClient } from "@supabase/supabase-js";
import { accountRows } from "../../account/client.ts";
import { authState, canUsePlanner } from "../../account/connection.ts";
import { isNotSignedIn, NotSignedIn } from "../../account/not-signed-in.ts";
import { NO_ANSWER } from "../../account/refusals.ts";
import { timeHere } from "../../account/service-clock.ts";
import { isUuid as isSmallUuid } from "../../device/random-id.ts";
import { MODE } from "../../process/mode.ts";
import type { Columns, Table } from "../records/table.ts";

/** The client for the account's rows, once it is sure that the caller may use the planner. */
export async function cloudClient(): Promise<SupabaseClient> {
  // On the hosted service the database's own rules decide.
  if (MODE === "web") return accountRows();
  const state = await authState();
  if (!state || !canUsePlanner(state)) throw new NotSignedIn();
  return accountRows(state.user.id);
}

/** A request that is sent once somebody waits for it. */
type Request<Answer> = { throwOnError(): PromiseLike<Answer> };

async function answerTo<Answer>(request: Request<Answer>): Promise<Answer> {
  try {
    return await request.throwOnError();
  } catch (failure) {
    throw cloudError(failure as Error & { code?: string });
  }
}

/** What the database refuses it explains itself. Whatever stands between may answer in its place, without a code. */
function cloudError(failure: Error & { code?: string }): Error {
  const explained = isNotSignedIn(failure) || (failure.name === "PostgrestError" && failure.code);
  return explained ? failure : new Error(NO_ANSWER);
}

/** Whether the database refused a second row of something that there is one of. */
export const isDuplicate = (failure: unknown) => (failure as { code?: string }).code === "23505";

export async function rowsOf(request: Request<{ data: unknown }>): Promise<Columns[]> {
  return ((await answerTo(request)).data ?? []) as Columns[];
}

/** Of a request for one row at most. */
export async function rowOf(request: Request<{ data: unknown }>): Promise<Columns | null> {
  return (await answerTo(request)).data as Columns | null;
}

export async function mustSucceed(request: Request<unknown>): Promise<void> {
  await answerTo(request);
}

export async function countOf(request: Request<{ count: number | null }>): Promise<number> {
  return (await answerTo(request)).count ?? 0;
}

/** As many as the service answers at once. */
export const CLOUD_PAGE_ROWS = 1000;

/**
 * All rows of a list of any length. `request` makes its request anew, in an order that leaves no doubt. The longer a
 * list turns out to be, the more pages are read side by side.
 */
export async function allPages(
  request: () => Request<{ data: unknown }> & {
    range(from: number, to: number): Request<{ data: unknown }>;
  },
): Promise<Columns[]> {
  const pages: Columns[][] = [];
  while (pages.every((page) => page.length === CLOUD_PAGE_ROWS)) {
    const next = Array.from({ length: Math.max(1, pages.length) }, (_, at) => pages.length + at);
    const read = (page: number) =>
      rowsOf(request().range(page * CLOUD_PAGE_ROWS, (page + 1) * CLOUD_PAGE_ROWS - 1));
    pages.push(...(await Promise.all(next.map(read))));
  }
  return pages.flat();
}

/** The most values that a filter carries. */
const CLOUD_IN_CHUNK = 100;

export function chunksOf<Item>(items: readonly Item[], size = CLOUD_IN_CHUNK): Item[][] {
  return Array.from({ length: Math.ceil(items.length / size) }, (_, at) =>
    items.slice(at * size, (at + 1) * size),
  );
}

/** What `read` answers for a list of values of any length. */
export async function inChunks<Value, Row>(
  values: readonly Value[],
  read: (chunk: Value[]) => Promise<Row[]>,
  size?: number,
): Promise<Row[]> {
  return (await Promise.all(chunksOf(values, size).map(read))).flat();
}

/** Ids of other forms, such as those of this computer's own plan, name nothing in an account. */
export const isUuid = (id: unknown): id is string => typeof id === "string" && isSmallUuid(id.toLowerCase());

/** As Postgres writes times. The planner's own end in "Z", and are compared as texts. */
const TIME = /^\d{4}-\d{2}-\d{2}T[\d:.]+\+00:00$/;

/** A row as a record that is still to be cleaned. */
export function recordOf<Rec>(table: Table<Rec>, row: Columns): Rec {
  const rec: Record<string, unknown> = {};
  for (const [field, column] of Object.entries<string>(table.columns)) {
    const value = row[column] ?? null;
    const isTime = column.endsWith("_at") && TIME.test(String(value));
    rec[field] = isTime ? new Date(timeHere(Date.parse(String(value)))).toISOString() : value;
  }
  return rec as Rec;
}

/** The largest number in a column of what `request` selects; 0 where there is nothing. */
export async function largest(
  column: string,
  request: {
    order(
      column: string,
      options: { ascending: boolean },
    ): { limit(rows: number): Request<{ data: unknown }> };
  },
): Promise<number> {
  const [row] = await rowsOf(request.order(column, { ascending: false }).limit(1));
  return Number(row?.[column] ?? 0);
}

/** Writes that don't concern each other go side by side: one after another they would take as long as the way is far. */
export const WRITES_AT_ONCE = 20;

export function checkComputer(deviceId: string | null | undefined): void {
  if (deviceId != null && !isUuid(deviceId)) throw new Error("Unknown computer");
}
