import type { SupabaseClient } from "@supabase/supabase-js";
import { accountRows } from "../../account/client.ts";
import { authState, canUsePlanner } from "../../account/connection.ts";
import { isNotSignedIn, NotSignedIn } from "../../account/not-signed-in.ts";
import { NO_ANSWER } from "../../account/refusals.ts";
import { timeHere } from "../../account/service-clock.ts";
import { isUuid as isSmallUuid } from "../../device/random-id.ts";
import { MODE } from "../../process/mode.ts";
import { Outdated } from "../outdated.ts";
import type { Columns, Table } from "../records/table.ts";

/** The client for the account's rows, once it is sure that the caller may use the planner. */
export async function cloudClient(patience?: number): Promise<SupabaseClient> {
  // On the hosted service the database's own rules decide.
  if (MODE === "web") return accountRows("", patience);
  const state = await authState();
  if (!state || !canUsePlanner(state)) throw new NotSignedIn();
  return accountRows(state.user.id, patience);
}

/** How long the database may work on a plan as a whole. */
export const WHOLE_PLAN = 60_000;

/** A request that is sent once somebody waits for it. */
export type Request<Answer> = { throwOnError(): PromiseLike<Answer> };

async function answerTo<Answer>(request: Request<Answer>): Promise<Answer> {
  try {
    return await request.throwOnError();
  } catch (failure) {
    throw cloudError(failure as Error & { code?: string });
  }
}

/** What a database lacks that is older than this planner: a table, a column, a relation or a procedure. */
const LACKING = ["42P01", "42703", "PGRST200", "PGRST202", "PGRST204", "PGRST205"];

/** With these the row interface tells that the database itself is gone for a moment. */
const OUT_OF_REACH = /^(PGRST00|08|53|57P)/;

/** What the database refuses it explains itself. Whatever stands between may answer in its place, without a code. */
function cloudError(failure: Error & { code?: string }): Error {
  if (failure.code === "PT409") return new Outdated();
  if (LACKING.includes(failure.code ?? "")) {
    return forPeople(new Error("Your account's database needs an update: docs/cloud.md says how."));
  }
  const explained =
    isNotSignedIn(failure) ||
    (failure.name === "PostgrestError" && failure.code && !OUT_OF_REACH.test(failure.code));
  return explained ? failure : forPeople(new Error(NO_ANSWER));
}

/** A page that fails shows them this too: the framework keeps a message from the browser, but not a digest. */
const forPeople = (failure: Error) => Object.assign(failure, { digest: failure.message });

/** Whether the database refused a second row of something that there is one of. */
export const isDuplicate = (failure: unknown) => (failure as { code?: string }).code === "23505";

/** Two computers may derive the same key of an area at the same moment: the second one derives it anew. */
export async function withFreeKeys<Result>(write: () => Promise<Result>): Promise<Result> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await write();
    } catch (failure) {
      if (!isDuplicate(failure) || attempt === 5) throw failure;
    }
  }
}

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

/** The most values that a filter carries. */
const CLOUD_IN_CHUNK = 100;

function chunksOf<Item>(items: readonly Item[], size = CLOUD_IN_CHUNK): Item[][] {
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

export function checkComputer(deviceId: string | null | undefined): void {
  if (deviceId != null && !isUuid(deviceId)) throw new Error("Unknown computer");
}
