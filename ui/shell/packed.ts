/**
 * Much data on its way from a page's server side to its components, as texts. React would write and read it value by
 * value, which for thousands of records takes longer than all the rest. The first text is the data, the others list
 * the columns of its tables.
 */
export type Packed<Data> = readonly string[] & { readonly data?: Data };

/** For a text above 128 kB the engine asks the system for memory, which takes as long as to write it. */
const LONGEST = 100_000;

export function pack<Data>(data: Data): Packed<Data> {
  const columns: string[] = [];
  const texts = [JSON.stringify(withTables(data, columns))];
  let text = "";
  for (const column of columns) {
    if (text && text.length + column.length > LONGEST) {
      texts.push(`[${text}]`);
      text = "";
    }
    text += text ? `,${column}` : column;
  }
  return text ? [...texts, `[${text}]`] : texts;
}

export function unpack<Data>([data, ...columns]: Packed<Data>): Data {
  return withRows(
    JSON.parse(data!),
    columns.flatMap((text) => JSON.parse(text)),
  ) as Data;
}

type Fields = Record<string, unknown>;

/** A long list of like records, field by field: which column has its cells. */
type Table = { "~": Record<string, number>; length: number };

/** All of them, or each different one and where it stands; without places they are all the one. */
type Cells = unknown[] | { values: unknown[]; places?: number[] };

/** A shorter list isn't worth it. */
const LONG = 16;

function withTables(value: unknown, columns: string[]): unknown {
  if (Array.isArray(value)) {
    const table = value.length >= LONG && isRecord(value[0]) ? tableOf(value, columns) : null;
    return table ?? value.map((item) => withTables(item, columns));
  }
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, field]) => [name, withTables(field, columns)]));
}

const isRecord = (value: unknown): value is Fields =>
  typeof value === "object" && value !== null && !Array.isArray(value) && !("toJSON" in value);

/** Null where one of them has other fields. */
function tableOf(list: Fields[], columns: string[]): Table | null {
  const names = Object.keys(list[0]!);
  for (const record of list) {
    if (!isRecord(record)) return null;
    let place = 0;
    for (const name in record) {
      if (name !== names[place++] || record[name] === undefined) return null;
    }
    if (place !== names.length) return null;
  }
  const placeOf = (name: string) => columns.push(JSON.stringify(cellsOf(list, name))) - 1;
  return { "~": Object.fromEntries(names.map((name) => [name, placeOf(name)])), length: list.length };
}

function cellsOf(list: Fields[], name: string): Cells {
  const known = new Map<unknown, number>();
  const places: number[] = [];
  for (const record of list) {
    const value = record[name];
    let place = known.get(value);
    if (place === undefined) {
      place = known.size;
      // Hardly any value comes twice.
      if (place > 4 && place * 4 > places.length) return list.map((record) => record[name]);
      known.set(value, place);
    }
    places.push(place);
  }
  const values = [...known.keys()];
  return values.length === 1 ? { values } : { values, places };
}

function withRows(value: unknown, columns: readonly Cells[]): unknown {
  if (Array.isArray(value)) return value.map((item) => withRows(item, columns));
  if (!isRecord(value)) return value;
  if (!("~" in value)) {
    for (const name in value) value[name] = withRows(value[name], columns);
    return value;
  }
  const { "~": fields, length } = value as Table;
  const names = Object.keys(fields);
  const all = Object.values(fields).map((column) => {
    const cells = columns[column]!;
    if (Array.isArray(cells)) return cells;
    const { values, places } = cells;
    return places ? places.map((place) => values[place]) : new Array(length).fill(values[0]);
  });
  // A function with the names written into it would be quicker still, but pages may not make code of texts.
  return Array.from({ length }, (_, row) => {
    const record: Fields = {};
    for (let place = 0; place < names.length; place++) record[names[place]!] = all[place]![row];
    return record;
  });
}
