import { strings } from "../../domain/text.ts";

/** The values of a row by their columns. Each store gives lists, objects and booleans its own form. */
export type Columns = Record<string, unknown>;

/** How a record is kept, in both stores alike. What it has beyond these fields comes from elsewhere. */
export type Table<Rec> = {
  name: string;
  columns: Record<keyof Rec, string>;
  /** The form of every field that holds neither text nor number. */
  forms: {
    [Field in keyof Rec as Rec[Field] extends string | number | null
      ? never
      : Field]: Rec[Field] extends boolean ? "flag" : "json";
  };
};

/** What `values` gives, by column. A field that `columns` doesn't name is ignored, one that is missing left out. */
export function pickColumns<Values extends object>(
  values: Values,
  columns: { [Field in keyof Values]?: string },
): Columns {
  const picked: Columns = {};
  for (const [field, value] of Object.entries(values)) {
    if (value !== undefined && Object.hasOwn(columns, field)) picked[columns[field as keyof Values]!] = value;
  }
  return picked;
}

export const isEmpty = (columns: Columns) => Object.keys(columns).length === 0;

const NONE = Object.freeze([]) as never[];

/** The texts of a stored list. Most lists are empty, and there are tens of thousands: those share one. */
export function textsOf(value: unknown, clean = (texts: string[]) => texts): string[] {
  if (!Array.isArray(value) || value.length === 0) return NONE;
  return Object.freeze(clean(strings(value))) as string[];
}
