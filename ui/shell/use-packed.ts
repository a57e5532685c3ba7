import { useState } from "react";
import { type Packed, unpack } from "./packed.ts";

/** The same data while the texts stay the same, so that what is drawn from it stays too. */
export function usePacked<Data>(packed: Packed<Data>): Data {
  const [kept, keep] = useState(() => ({ packed, data: unpack(packed) }));
  if (isSame(kept.packed, packed)) return kept.data;
  const next = { packed, data: unpack(packed) };
  keep(next);
  return next.data;
}

const isSame = (one: readonly string[], other: readonly string[]) =>
  one === other || (one.length === other.length && one.every((text, place) => text === other[place]));
