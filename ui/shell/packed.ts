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
  const differs = new Set<string>();
  for (const record of list) {
    if (!isRecord(record)) return null;
    let place = 0;
    for (const name in record) {
      const value = record[name];
      if (name !== names[place++] || value === undefined) return null;
      if (value !== first[name]) differs.add(name);
    }
    if (place !== names.length) return null;
  }
  const columns = names.filter((name) => differs.has(name));
  const same = names.filter((name) => !differs.has(name)).map((name) => [name, first[name]]);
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
  // A function with the names written into it would be quicker still, but pages may not make code of texts.
  return rows.map((cells) => {
    const record = { ...same };
    for (let place = 0; place < columns.length; place++) record[columns[place]!] = cells[place];
    return record;
  });
}
