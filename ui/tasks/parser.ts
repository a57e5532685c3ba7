import { useEffect, useState } from "react";

export type Parser = typeof import("../../server/domain/parse.ts");

let parser: Parser | undefined;

/** What reads typed lines and dates is large, so pages load it apart. */
export async function loadParser(): Promise<Parser> {
  parser ??= await import("../../server/domain/parse.ts");
  return parser;
}

/** For pages on which lines will be typed: the first one ever takes longer than a frame to read. */
export async function prepareParser(): Promise<void> {
  const { parseQuickAdd } = await loadParser();
  parseQuickAdd("friday 10:00");
}

/** Undefined until it has loaded. */
export function useParser(): Parser | undefined {
  const [loaded, setLoaded] = useState(parser);
  useEffect(() => {
    loadParser().then(setLoaded, (failure) => console.error("The parser didn't load", failure));
  }, []);
  return loaded;
}
