import { useMemo } from "react";

/**
 * Much data on its way from a page's server side to its components, as one text. React would write and read it
 * value by value, which for thousands of records takes longer than all the rest.
 */
export type Packed<Data> = string & { readonly data?: Data };

export const pack = <Data>(data: Data): Packed<Data> => JSON.stringify(data);

/** The same data while the text stays the same, so that what is drawn from it stays too. */
export const usePacked = <Data>(packed: Packed<Data>): Data => useMemo(() => JSON.parse(packed), [packed]);
