import { Fragment, type ReactNode } from "react";

/** A sentence with elements in its places: `sentence(t("Run {0} first.", ["\n"]), <code>npm test</code>)`. */
export const sentence = (text: string, ...elements: ReactNode[]): ReactNode =>
  text.split("\n").map((piece, place) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a piece has nothing but its place
    <Fragment key={place}>
      {piece}
      {elements[place]}
    </Fragment>
  ));
