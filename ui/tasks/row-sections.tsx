import { type ReactNode, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useScrollPlace } from "../shell/history.ts";

export type RowSection = {
  id: string;
  head: ReactNode;
  count: number;
  /** In pixels, where the rows aren't as high as those of tasks. */
  rowHeight?: number;
  /** Draws one row, with a key. */
  row: (index: number) => ReactNode;
  /** The place of the row with a name, or -1. */
  indexOf?: (name: string) => number;
};

/** A stretch of the list and the heights in it, in pixels. */
type View = { from: number; to: number; head: number; row: number };

/** The rows that each section has within the view. */
export function rowsWithin(
  sections: readonly Pick<RowSection, "count" | "rowHeight">[],
  { from, to, head, row: usual }: View,
) {
  let top = 0;
  return sections.map(({ count, rowHeight: row = usual }) => {
    const first = top + head;
    top = first + count * row;
    const inside = (index: number) => Math.min(count, Math.max(0, index));
    return { from: inside(Math.floor((from - first) / row)), to: inside(Math.ceil((to - first) / row)) };
  });
}

/** What is drawn moves on in steps, so that most scrolling draws nothing. */
const STEP = 400;

/** What the server draws: it doesn't know the window. */
const FIRST: View = { from: 0, to: 3 * STEP, head: 34, row: 38 };

function viewOf(scroller: Element): View {
  const style = getComputedStyle(scroller);
  return {
    from: (Math.floor(scroller.scrollTop / STEP) - 1) * STEP,
    to: (Math.ceil((scroller.scrollTop + scroller.clientHeight) / STEP) + 1) * STEP,
    head: Number.parseFloat(style.getPropertyValue("--spacing-group")),
    row: Number.parseFloat(style.getPropertyValue("--spacing-row")),
  };
}

const same = (one: View, other: View) =>
  one.from === other.from && one.to === other.to && one.head === other.head && one.row === other.row;

type SectionsProps = {
  sections: RowSection[];
  /** Of a list that takes turns with others on its page. */
  name?: string;
  /** The name of a row to scroll to, once. */
  reveal?: string | null;
  children?: ReactNode;
};

/** A long list under heads that stay in sight. The rows of a section are equally high, and only those near the view are drawn. */
export function RowSections({ sections, name, reveal, children }: SectionsProps) {
  const scroller = useRef<HTMLDivElement>(null);
  const [view, setView] = useState(FIRST);
  useScrollPlace(scroller, name);

  useLayoutEffect(() => {
    const measure = () => {
      const now = viewOf(scroller.current!);
      setView((before) => (same(before, now) ? before : now));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(scroller.current!);
    return () => observer.disconnect();
  }, []);

  const scrollTo = useEffectEvent((name: string) => {
    const element = scroller.current!;
    const { head, row: usual } = viewOf(element);
    let top = 0;
    for (const { count, rowHeight: row = usual, indexOf } of sections) {
      const index = indexOf?.(name) ?? -1;
      const at = top + head + index * row;
      const inSight = at >= element.scrollTop + head && at + row <= element.scrollTop + element.clientHeight;
      if (index >= 0 && index < count && !inSight) element.scrollTop = at - element.clientHeight / 3;
      top += head + count * row;
    }
  });
  useLayoutEffect(() => {
    if (reveal) scrollTo(reveal);
  }, [reveal]);

  function onScroll() {
    const now = viewOf(scroller.current!);
    // In this frame: a moment later, the user would have seen an empty stretch.
    if (!same(view, now)) flushSync(() => setView(now));
  }

  const drawn = rowsWithin(sections, view);
  return (
    <div ref={scroller} className="scroll rows" onScroll={onScroll}>
      {sections.map(({ id, head, count, rowHeight, row }, index) => {
        const { from, to } = drawn[index]!;
        const height = rowHeight ? `${rowHeight}px` : "var(--spacing-row)";
        // Stand-ins for the other rows. Were the section itself as high, the browser wouldn't keep the rows in sight
        // where they are when an agent adds tasks above them.
        const room = (rows: number) => <div style={{ height: `calc(${rows} * ${height})` }} />;
        return (
          <section key={id}>
            {head}
            {room(from)}
            {Array.from({ length: to - from }, (_, place) => row(from + place))}
            {room(count - to)}
          </section>
        );
      })}
      {children}
    </div>
  );
}
