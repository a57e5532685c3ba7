import { existsSync } from "node:fs";
import { boundUnder } from "../../device/bindings.ts";
import { attachmentPath } from "../../device/images.ts";
import { nowStamp } from "../../domain/dates.ts";
import { MAX_PREFERENCES, preferenceOf } from "../../domain/preferences.ts";
import { cloudClient, rowsOf, WHOLE_PLAN } from "../cloud/frame.ts";
import { CLOUD_PAGE_ROWS, planState } from "../cloud/lists.ts";
import { takeIn } from "../local/copies.ts";
import { patiently } from "../local/db.ts";
import { slugId } from "../local/rows.ts";
import {
  chainsOf,
  type Id,
  type NewIds,
  noIds,
  noRows,
  ORDER,
  PLAN_TABLES,
  type PlanRows,
  type PlanTable,
  relinked,
} from "../records/plan.ts";
import type { Columns } from "../records/table.ts";
import { oneByOne } from "./account-copies.ts";
import { bringFiles, withOwnFiles, withoutAgents } from "./crossing.ts";

/** Puts the account's plan in the place of this computer's. The account keeps its own. */
export const moveToThisComputer = () =>
  oneByOne(async () => {
    const { settings, preferences, ...account } = await readAccount();
    // Images that lie on other computers stay there.
    const attachments = account.attachments.filter(({ file }) => liesHere(String(file)));
    const arriving = withOwnFiles(withoutAgents({ ...account, attachments }, nowStamp()));
    const { plan, ids } = withLocalIds(arriving.plan);
    const dropFiles = bringFiles(arriving.files, ids.sessions);
    try {
      await patiently(() =>
        takeIn({
          plan,
          bindings: boundUnder(ids, "cloud"),
          settings: Object.fromEntries(settings.map(({ key, value }) => [key, value])),
          preferences: preferences.slice(0, MAX_PREFERENCES).flatMap(cleanedPreference),
        }),
      );
    } catch (failure) {
      dropFiles();
      throw failure;
    }
    return { areas: plan.areas.length, projects: plan.projects.length, tasks: plan.tasks.length };
  });

type AccountRows = PlanRows & { settings: Columns[]; preferences: Columns[] };

const MOST_READINGS = 5;

/** All of it as it was at one moment. Agents may be at work all the time: then what came meanwhile may be missing. */
async function readAccount(): Promise<AccountRows> {
  const orders = Object.entries({ ...ORDER, attachments: "place", settings: "key", preferences: "id" });
  for (let reading = 1; ; reading++) {
    const before = await planState.anew();
    const tables = await Promise.all(
      orders.map(async ([table, order]) => {
        const rows = await allRows(table, table === "settings" ? "key" : "id");
        return [table, rows.sort(inOrderOf(order))];
      }),
    );
    if (reading === MOST_READINGS || (await planState.anew())?.version === before?.version)
      return Object.fromEntries(tables);
  }
}

const inOrderOf = (column: string) => (one: Columns, other: Columns) =>
  Number(one[column]! > other[column]!) - Number(one[column]! < other[column]!);

/** Each page begins behind the last row of the one before: none is missed when somebody deletes others meanwhile. */
async function allRows(table: string, id: string): Promise<Columns[]> {
  // As long as a slow line needs for a page.
  const cloud = await cloudClient(WHOLE_PLAN);
  const rows: Columns[] = [];
  while (true) {
    const page = cloud.from(table).select().order(id).limit(CLOUD_PAGE_ROWS);
    const next = await rowsOf(rows.length === 0 ? page : page.gt(id, rows.at(-1)![id]));
    // A service may be set to answer with fewer at once.
    if (next.length === 0) return rows;
    rows.push(...next);
  }
}

/** The account's plan with ids as this computer gives them. */
function withLocalIds(account: PlanRows): { plan: PlanRows; ids: NewIds } {
  const [plan, ids] = [noRows(), noIds()];
  for (const table of PLAN_TABLES) {
    const taken = new Set<Id>();
    for (const row of relinked(account, table, ids)) {
      const id = localId(table, row, taken);
      taken.add(id);
      ids[table].set(row.id, id);
      plan[table].push({ ...row, id });
    }
  }
  const before = new Map(chainsOf(account, ids));
  plan.projects = plan.projects.map((row) => ({
    ...row,
    after_project_id: before.get(row.id as Id) ?? null,
  }));
  return { plan, ids };
}

function localId(table: PlanTable, row: Columns, taken: ReadonlySet<Id>): Id {
  if (table === "sessions" || table === "attachments") return String(row.id);
  if (table !== "areas" && table !== "projects") return taken.size + 1;
  return slugId(String(row.name), table === "areas" ? "area" : "project", (slug) => taken.has(slug));
}

function liesHere(image: string): boolean {
  try {
    return existsSync(attachmentPath(image));
  } catch {
    return false;
  }
}

function cleanedPreference(row: Columns): Columns[] {
  const preference = preferenceOf(row);
  if (!preference) return [];
  const { topic, text, source, updatedAt } = preference;
  return [{ topic, text, source, updated_at: updatedAt || nowStamp() }];
}
