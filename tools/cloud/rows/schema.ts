/*
 * Reads from Postgres's catalog which tables, foreign keys and procedures the public schema has,
 * and looks names up in the result. `readSchema` takes a snapshot; `tableIn` and `linkBetween`
 * search it without another query and throw a `Refusal` when a name or a link doesn't fit.
 */
import type { PGlite } from "@electric-sql/pglite";
import { Refusal } from "../exchange.ts";

/** What requests may name. Nothing else of theirs stands in a statement but as a value. */
export interface Schema {
  tables: Map<string, Table>;
  references: Reference[];
  procedures: Map<string, Procedure>;
}

/** The types of its columns by their names. */
export type Table = Record<string, string>;

interface Reference {
  from: string;
  to: string;
  /** Pairs of columns, the referring one first. */
  columns: [string, string][];
}

interface Procedure {
  /** The types of its arguments by their names. */
  takes: Record<string, string>;
  /**
   * Void is "nothing", a function that returns a set is "rows", and any other is "one".
   */
  answers: "nothing" | "one" | "rows";
}

export async function readSchema(database: PGlite): Promise<Schema> {
  // System columns have numbers below 1, and a dropped column stays in the catalog with a mark, so
  // both are left out. Views aren't included, since `relkind` must be `r`.
  const tables = await database.query<{ name: string; columns: Table }>(`
    select relname as name, json_object_agg(attname, format_type(atttypid, atttypmod)) as columns
    from pg_class join pg_attribute on attrelid = pg_class.oid
    where relnamespace = 'public'::regnamespace and relkind = 'r' and attnum > 0 and not attisdropped
    group by relname`);
  // `conkey` and `confkey` are unnested side by side, which keeps the columns of a key with
  // several of them in matching pairs.
  const references = await database.query<Reference>(`
    select a.relname as "from", b.relname as "to", (
      select json_agg(json_build_array(own.attname, other.attname))
      from unnest(conkey, confkey) as pair (own, other)
      join pg_attribute own on own.attrelid = conrelid and own.attnum = pair.own
      join pg_attribute other on other.attrelid = confrelid and other.attnum = pair.other
    ) as columns
    from pg_constraint join pg_class a on a.oid = conrelid join pg_class b on b.oid = confrelid
    where contype = 'f' and connamespace = 'public'::regnamespace`);
  // `proargtypes` has input arguments only, while `proargnames` also names the columns of a
  // returned table. Going by place, `days` takes just `until`, not `day` or `free`. Without
  // arguments the aggregate is null, hence the `'{}'`.
  const procedures = await database.query<{ name: string } & Procedure>(`
    select proname as name, (
      select coalesce(json_object_agg(proargnames[place], format_type(type, null)), '{}')
      from unnest(proargtypes::oid[]) with ordinality as argument (type, place)
    ) as takes,
    case when proretset then 'rows' when prorettype = 'void'::regtype then 'nothing' else 'one' end as answers
    from pg_proc where pronamespace = 'public'::regnamespace`);
  return {
    tables: new Map(tables.rows.map(({ name, columns }) => [name, columns])),
    references: references.rows,
    procedures: new Map(procedures.rows.map(({ name, ...procedure }) => [name, procedure])),
  };
}

export function tableIn(schema: Schema, name: string): Table {
  const table = schema.tables.get(name);
  if (!table)
    throw new Refusal(404, "PGRST205", `Could not find the table 'public.${name}' in the schema cache`);
  return table;
}

/** The one way in which two tables belong together, as pairs of columns, and which of them has the reference. */
export function linkBetween(schema: Schema, own: string, other: string) {
  // Either table may hold the reference, so both directions count.
  const links = schema.references.filter(
    ({ from, to }) => (from === own && to === other) || (from === other && to === own),
  );
  const [link] = links;
  if (!link) {
    throw new Refusal(400, "PGRST200", `Could not find a relationship between '${own}' and '${other}'`);
  }
  // With two links the choice would be a guess, so the request is refused.
  if (links.length > 1) {
    throw new Refusal(300, "PGRST201", `More than one relationship was found for '${own}' and '${other}'`);
  }
  // Also true if a table refers to itself, as `from` and `to` are then the same.
  const refers = link.from === own;
  // Pairs are turned to the asker's side. Take `[task_id, id]` from subtasks to tasks: for
  // subtasks `own` is `task_id`, for tasks it is `id`.
  return {
    refers,
    columns: link.columns.map(([from, to]) => (refers ? { own: from, other: to } : { own: to, other: from })),
  };
}
