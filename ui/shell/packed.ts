import { useMemo } from "react";

/**
 * Much data on its way from a page's server side to its components, as one text. React would write and read it
 * value by value, which for thousands of records takes longer than all the rest.
 */
export type Packed<Data> = string & { readonly data?: Data };

export const pack = <Data>(data: Data): Packed<Data> => JSON.stringify(withTables(data));

export const unpack = <Data>(packed: Packed<Data>): Data => withRows(JSON.parse(packed)) as Data;

/** The same data while the text stays the same, so that what is drawn from it stays too. */
export const usePacked = <Data>(packed: Packed<Data>): Data => useMemo(() => unpack(packed), [packed]);

type Fields = Record<string, unknown>;

/** A long list of like records: the names of their fields once, and once what all have alike. */
type Table = { "~": string[]; same: Fields; rows: unknown[][] };

/** A shorter list isn't worth it. */
const LONG = 16;

function withTables(value: unknown): unknown {
  if (Array.isArray(value)) {
    const table = value.length >= LONG && isRecord(value[0]) ? tableOf(value) : null;
    return table ?? value.map(withTables);
  }
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, field]) => [name, withTables(field)]));
}

const isRecord = (value: unknown): value is Fields =>
  typeof value === "object" && value !== null && !Array.isArray(value) && !("toJSON" in value);

/** Null where one of them has other fields. */
function tableOf(list: Fields[]): Table | null {
  const first = list[0]!;
  const names = Object.keys(first);
  const differs = names.map(() => false);
  for (const record of list) {
    if (!isRecord(record)) return null;
    let place = 0;
    for (const name in record) {
      if (name !== names[place] || record[name] === undefined) return null;
      if (record[name] !== first[name]) differs[place] = true;
      place++;
    }
    if (place !== names.length) return null;
  }
  const columns = names.filter((_, place) => differs[place]);
  const same = names.filter((_, place) => !differs[place]).map((name) => [name, first[name]]);
  return {
    "~": columns,
    same: Object.fromEntries(same),
    rows: list.map((record) => columns.map((name) => record[name])),
  };
}

function withRows(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withRows);
  if (!isRecord(value)) return value;
  if (!("~" in value)) {
    for (const name in value) value[name] = withRows(value[name]);
    return value;
  }
  const { "~": columns, same, rows } = value as Table;
  return rows.map((cells) => {
    const record = { ...same };
    for (const [place, name] of columns.entries()) record[name] = cells[place];
    return record;
  });
}
