import { useEffect, useState } from "react";

type Parser = typeof import("../../server/domain/parse.ts");

let parser: Parser | undefined;

/** What reads typed lines and dates is large, so pages load it apart, and ahead of its first use. */
export async function loadParser(): Promise<Parser> {
  parser ??= await import("../../server/domain/parse.ts");
  return parser;
}

/** Undefined until it has loaded. */
export function useParser(): Parser | undefined {
  const [loaded, setLoaded] = useState(parser);
  useEffect(() => {
    loadParser().then(setLoaded, (failure) => console.error("The parser didn't load", failure));
  }, []);
  return loaded;
}
