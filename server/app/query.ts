/** What stands in a page's address. */
export type Query<Key extends string> = Promise<{ [key in Key]?: string | string[] }>;

export type QueryValue = string | string[] | undefined;

/** A value that is given twice counts as none. */
export const textOf = (value: QueryValue): string | null => (typeof value === "string" ? value : null);
