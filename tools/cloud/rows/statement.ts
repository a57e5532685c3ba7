import { type Asked, Refusal } from "../exchange.ts";
import { linkBetween, type Schema, type Table, tableIn } from "./schema.ts";

/** The most rows that a project answers at once. */
const ROWS_AT_ONCE = 1000;
const COMPARISONS: Record<string, string> = { eq: "=", neq: "<>", gt: ">", gte: ">=" };
const ABOUT_THE_ANSWER = new Set(["select", "order", "offset", "limit", "columns", "on_conflict"]);

/** A column, or related rows with columns of their own, as in `session:sessions(agent)`. */
const SELECTED = /(?:(\w+):)?(\w+|\*)(?:\(([\w*,]+)\))?/;
const ALL_SELECTED = new RegExp(`^${SELECTED.source}(,${SELECTED.source})*$`);

/** Values travel beside the statement, as text that Postgres turns into what the column holds. */
class Values {
  readonly sent: (string | null)[] = [];

  add(value: unknown, type: string): string {
    const plain = value === null || (typeof value === "string" && !type.startsWith("json"));
    this.sent.push(plain ? value : JSON.stringify(value));
    return `$${this.sent.length}::text::${type}`;
  }
}

/**
 * The one statement that a request becomes. It answers how many rows it `found`, the `body` as JSON, null where none is
 * wanted, and in `total` what a count asked for.
 */
export function statementFor(schema: Schema, asked: Asked): { sql: string; values: (string | null)[] } {
  const values = new Values();
  const sql = asked.path.startsWith("rpc/")
    ? callProcedure(schema, asked, values)
    : ["GET", "HEAD"].includes(asked.method)
      ? readRows(schema, asked, values)
      : changeRows(schema, asked, values);
  return { sql, values: values.sent };
}

export function wantsOne({ headers }: Asked): boolean {
  return headers.accept === "application/vnd.pgrst.object+json";
}

function prefers({ headers }: Asked, preference: string): boolean {
  return headers.prefer?.includes(preference) ?? false;
}

function rowsAsJson(one: boolean): string {
  return `count(*)::int as found, (${one ? "json_agg(r) -> 0" : "coalesce(json_agg(r), '[]')"})::text as body`;
}

function callProcedure(schema: Schema, { path, body, ...asked }: Asked, values: Values): string {
  const name = path.slice("rpc/".length);
  const procedure = schema.procedures.get(name);
  const given = Object.entries(body ?? {});
  if (!procedure || given.some(([argument]) => !procedure.takes[argument])) {
    const call = `public.${name}(${given.map(([argument]) => argument).join(", ")})`;
    throw new Refusal(404, "PGRST202", `Could not find the function ${call} in the schema cache`);
  }
  const takes = given.map(
    ([argument, value]) => `"${argument}" => ${values.add(value, procedure.takes[argument]!)}`,
  );
  const call = `public."${name}"(${takes})`;
  if (procedure.answers === "nothing") return `select 1 as found, null as body from ${call}`;
  const one = procedure.answers === "one" || wantsOne({ path, body, ...asked });
  return `select ${rowsAsJson(one)} from ${call} r`;
}

function readRows(schema: Schema, asked: Asked, values: Values): string {
  const { path: name, query } = asked;
  const table = tableIn(schema, name);
  const from = `from public."${name}" t ${filters(table, query, values)}`;
  const total = prefers(asked, "count=exact") ? `, (select count(*)::int ${from}) as total` : "";
  if (asked.method === "HEAD") return `select 0 as found, null as body${total}`;
  const limit = Math.min(Number(query.get("limit") ?? ROWS_AT_ONCE), ROWS_AT_ONCE);
  const range = `limit ${values.add(limit, "bigint")} offset ${values.add(Number(query.get("offset")), "bigint")}`;
  const rows = `select ${selected(schema, name, query)} ${from} ${order(table, query)} ${range}`;
  return `select ${rowsAsJson(wantsOne(asked))}${total} from (${rows}) r`;
}

function changeRows(schema: Schema, asked: Asked, values: Values): string {
  const { path: name, query } = asked;
  const table = tableIn(schema, name);
  const change = CHANGES[asked.method];
  if (!change) throw new Refusal(405, "PGRST117", `Unsupported HTTP method: ${asked.method}`);
  const changed = change(asked, table, values);
  if (!prefers(asked, "return=representation")) {
    return `with t as (${changed} returning 1) select count(*)::int as found, null as body from t`;
  }
  const rows = `select ${selected(schema, name, query)} from t`;
  return `with t as (${changed} returning ${returned(schema, name, query)})
    select ${rowsAsJson(wantsOne(asked))} from (${rows}) r`;
}

const CHANGES: Record<string, (asked: Asked, table: Table, values: Values) => string> = {
  POST: insertion,
  PATCH: update,
  DELETE: deletion,
};

function insertion(asked: Asked, table: Table, values: Values): string {
  const { path: name, query, body } = asked;
  const into = `insert into public."${name}" as t`;
  const rows = (Array.isArray(body) ? body : [body]) as Record<string, unknown>[];
  // Without `columns` a single object says what it has.
  const columns = query.get("columns")?.replaceAll('"', "").split(",") ?? Object.keys(rows[0] ?? {});
  if (!rows.length) return `${into} select * from public."${name}" where false`;
  if (!columns.length) return `${into} default values`;

  const missing = prefers(asked, "missing=default") ? "default" : "null";
  const types = columns.map((column) => typeOf(table, column));
  const lines = rows.map((row) => {
    return `(${columns.map((column, at) => (column in row ? values.add(row[column], types[at]!) : missing))})`;
  });
  const conflict = query.get("on_conflict")?.split(",");
  for (const column of conflict ?? []) typeOf(table, column);
  const others = columns.map((column) => `"${column}" = excluded."${column}"`);
  const instead = prefers(asked, "resolution=merge-duplicates")
    ? `on conflict (${conflict}) do update set ${others}`
    : prefers(asked, "resolution=ignore-duplicates")
      ? `on conflict (${conflict}) do nothing`
      : "";
  return `${into} (${columns.map((column) => `"${column}"`)}) values ${lines} ${instead}`;
}

function update({ path: name, query, body }: Asked, table: Table, values: Values): string {
  const columns = Object.entries(body as object);
  const set = columns.map(([column, value]) => `"${column}" = ${values.add(value, typeOf(table, column))}`);
  return `update public."${name}" t set ${set} ${someRows("UPDATE", filters(table, query, values))}`;
}

function deletion({ path: name, query }: Asked, table: Table, values: Values): string {
  return `delete from public."${name}" t ${someRows("DELETE", filters(table, query, values))}`;
}

/** A project refuses to change or delete all that a table holds. */
function someRows(change: string, where: string): string {
  if (!where) throw new Refusal(400, "21000", `${change} requires a WHERE clause`);
  return where;
}

function typeOf(table: Table, column: string): string {
  const type = table[column];
  if (!type) throw new Refusal(400, "PGRST204", `Could not find the '${column}' column in the schema cache`);
  return type;
}

function filters(table: Table, query: URLSearchParams, values: Values): string {
  const conditions = [...query].flatMap(([column, condition]) => {
    if (ABOUT_THE_ANSWER.has(column)) return [];
    const type = typeOf(table, column);
    const [, operator = "", value = ""] = condition.match(/^(\w+)\.(.*)$/s) ?? [];
    if (condition === "is.null") return `t."${column}" is null`;
    if (operator === "in") {
      const items = listed(value).map((item) => values.add(item, type));
      return items.length ? `t."${column}" in (${items})` : "false";
    }
    const comparison = COMPARISONS[operator];
    if (!comparison) throw new Refusal(400, "PGRST100", `"failed to parse filter (${condition})"`);
    return `t."${column}" ${comparison} ${values.add(value, type)}`;
  });
  return conditions.length ? `where ${conditions.join(" and ")}` : "";
}

/** `("Buy milk, bread",two)`: what holds a comma or a bracket stands in quotes. */
function listed(list: string): string[] {
  return [...list.slice(1, -1).matchAll(/"((?:[^"\\]|\\.)*)"|[^,]+/gs)].map(
    ([item, quoted]) => quoted?.replaceAll(/\\(.)/gs, "$1") ?? item,
  );
}

function order(table: Table, query: URLSearchParams): string {
  const keys = query.get("order")?.split(",") ?? [];
  const sorted = keys.map((key) => {
    const [, column = "", direction = "asc", nulls] =
      key.match(/^(\w+)(?:\.(asc|desc))?(?:\.nulls(first|last))?$/) ?? [];
    typeOf(table, column);
    return `t."${column}" ${direction}${nulls ? ` nulls ${nulls}` : ""}`;
  });
  return sorted.length ? `order by ${sorted}` : "";
}

function selection(query: URLSearchParams) {
  const text = query.get("select") || "*";
  if (!ALL_SELECTED.test(text))
    throw new Refusal(400, "PGRST100", `"failed to parse select parameter (${text})"`);
  return [...text.matchAll(new RegExp(SELECTED, "g"))].map(([, as, name = "", inner]) => ({
    as,
    name,
    inner,
  }));
}

function columnList(table: Table, alias: string, columns: string[]): string {
  return columns
    .map((column) => (column === "*" ? `${alias}.*` : typeOf(table, column) && `${alias}."${column}"`))
    .join(", ");
}

/** What the answer holds of each row, which the statement calls `t`. */
function selected(schema: Schema, name: string, query: URLSearchParams): string {
  const parts = selection(query).map(({ as, name: item, inner }) => {
    if (!inner) return columnList(tableIn(schema, name), "t", [item]);
    const link = linkBetween(schema, name, item);
    const together = link.columns.map(({ own, other }) => `e."${other}" = t."${own}"`).join(" and ");
    const columns = columnList(tableIn(schema, item), "e", inner.split(","));
    const rows = `select ${columns} from public."${item}" e where ${together}`;
    const json = link.refers ? "json_agg(r) -> 0" : "coalesce(json_agg(r), '[]')";
    return `(select ${json} from (${rows}) r) as "${as ?? item}"`;
  });
  return parts.join(", ");
}

/** What a change has to hand on for that. It may be less than the whole row, which not everybody may read. */
function returned(schema: Schema, name: string, query: URLSearchParams): string {
  const columns = selection(query).flatMap(({ name: item, inner }) =>
    inner ? linkBetween(schema, name, item).columns.map(({ own }) => own) : item,
  );
  return columns.includes("*") ? "*" : columnList(tableIn(schema, name), "t", [...new Set(columns)]);
}
