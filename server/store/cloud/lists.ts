import { authState, standingOf } from "../../account/connection.ts";
import { MODE } from "../../process/mode.ts";
import { processWide } from "../../process/process-wide.ts";
import { oncePerRequest } from "../../process/request.ts";
import type { Columns } from "../records/table.ts";
import { cloudClient, inChunks, type Request, rowOf, rowsOf } from "./frame.ts";

/**
 * The row that tells of every change in the account. A page asks for it first, and its lists are those of that moment or
 * later ones: it writes nothing. Whoever may have written asks again for each list.
 */
export const planState = oncePerRequest(async () => {
  const cloud = await cloudClient();
  // An older database has no `changed`.
  return rowOf(cloud.from("user_state").select().maybeSingle());
});

/** With `ids` only the rows that have them. */
type List = (ids?: unknown[]) => Request<{ data: unknown }> & {
  range(from: number, to: number): Request<{ data: unknown }>;
};

/**
 * All rows of a list of any length. `request` makes its request anew, for rows with their ids and in an order that leaves no
 * doubt. On a user's own computer the last rows serve until one of their tables has changed: nobody may change one.
 *
 * What agents at work use changes all the time, and counts by itself. A list that shows it says which rows are theirs: then
 * these alone are read again.
 */
export async function allPages(
  request: List,
  isAtWork: (row: Columns) => boolean = () => false,
): Promise<Columns[]> {
  if (MODE === "web") return readPages(request);
  const { href, pathname, searchParams } = (request() as unknown as { url: URL }).url;
  const tables = [pathname.split("/").at(-1)!];
  for (const [, embedded] of searchParams.get("select")!.matchAll(/(\w+)\(/g)) tables.push(embedded!);
  const lists = await keptLists();
  // Asked for before the rows: these may be newer than it says, never older.
  const state = await planState.passing();
  const [stamp, use] = [stampOf(tables, state), stampOf(["use"], state)];
  const last = lists.get(href);
  const isCurrent = stamp !== null && last?.stamp === stamp;
  let rows = isCurrent ? last.rows : await readPages(request, last?.rows.length);
  if (isCurrent && last.use !== use) rows = await withNewUse(rows, request, isAtWork);
  lists.delete(href);
  if (stamp) lists.set(href, { stamp, use, rows });
  const [longestAgo] = lists.keys();
  if (lists.size > MOST_KEPT) lists.delete(longestAgo!);
  return [...rows];
}

async function withNewUse(rows: Columns[], request: List, isAtWork: (row: Columns) => boolean) {
  const ids = rows.filter(isAtWork).map(({ id }) => id);
  const read = await inChunks(ids, (chunk) => readPages(() => request(chunk)));
  const now = new Map(read.map((row) => [row.id, row]));
  // What is missing has left the list since.
  return rows.map((row) => (isAtWork(row) ? now.get(row.id) : row)).filter((row) => row !== undefined);
}

type Kept = { stamp: string; use: string | null; rows: Columns[] };
const MOST_KEPT = 60;

const kept = processWide("kept-lists", () => ({ signIn: "", lists: new Map<string, Kept>() }));

/** Those of the present sign-in. */
async function keptLists(): Promise<Map<string, Kept>> {
  const signIn = standingOf(await authState());
  if (kept.signIn !== signIn) Object.assign(kept, { signIn, lists: new Map() });
  return kept.lists;
}

/** Another text once one of the tables has changed. Null while nobody can tell. */
function stampOf(tables: readonly string[], state: Columns | null): string | null {
  if (!state) return null;
  const changed = state.changed as Record<string, number> | undefined;
  return changed ? ["", ...tables].map((table) => changed[table]).join() : `all ${state.version}`;
}

/** As many as the service answers at once. */
export const CLOUD_PAGE_ROWS = 1000;

const MOST_READINGS = 5;

/**
 * As many pages side by side as the list had when it was last read, then ever more. Each begins with the last row of the
 * one before. Where it doesn't, rows came or went meanwhile, and one may have slipped through between the two.
 */
async function readPages(request: List, known = 0, reading = 1): Promise<Columns[]> {
  const step = CLOUD_PAGE_ROWS - 1;
  const pages: Columns[][] = [];
  let more = Math.max(1, Math.ceil(known / step));
  let end = -1;
  while (end < 0) {
    const next = Array.from({ length: more }, (_, at) => (pages.length + at) * step);
    pages.push(...(await Promise.all(next.map((from) => rowsOf(request().range(from, from + step))))));
    more = pages.length;
    end = pages.findIndex((page) => page.length < CLOUD_PAGE_ROWS);
  }
  const [first, ...others] = pages.slice(0, end + 1);
  const isWhole = others.every(([row], at) => row?.id === pages[at]!.at(-1)!.id);
  if (!isWhole && reading < MOST_READINGS) return readPages(request, known, reading + 1);
  return [...first!, ...others.flatMap((page) => page.slice(1))].map((row) => Object.freeze(row));
}
