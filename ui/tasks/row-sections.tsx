import { type ReactNode, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";

export type RowSection = {
  id: string;
  head: ReactNode;
  count: number;
  /** Draws one row, with a key. */
  row: (index: number) => ReactNode;
};

/** A stretch of the list and the heights in it, in pixels. */
type View = { from: number; to: number; head: number; row: number };

/** The rows that each section has within the view. */
export function rowsWithin(counts: readonly number[], { from, to, head, row }: View) {
  let top = 0;
  return counts.map((count) => {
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
  /** Scrolls to a row, given by its section's place and its own, whenever it has another name. */
  reveal?: { name: string; section: number; row: number } | null;
  children?: ReactNode;
};

/** A long list under heads that stay in sight. Its rows are equally high, and only those near the view are drawn. */
export function RowSections({ sections, reveal, children }: SectionsProps) {
  const scroller = useRef<HTMLDivElement>(null);
  const [view, setView] = useState(FIRST);
  const counts = sections.map(({ count }) => count);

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

  const scrollToRevealed = useEffectEvent(() => {
    if (!reveal) return;
    const element = scroller.current!;
    const { head, row } = viewOf(element);
    const rowsBefore = counts.slice(0, reveal.section).reduce((sum, count) => sum + count, reveal.row);
    const top = (reveal.section + 1) * head + rowsBefore * row;
    const inSight = top >= element.scrollTop + head && top + row <= element.scrollTop + element.clientHeight;
    if (!inSight) element.scrollTop = top - element.clientHeight / 3;
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: another name is what counts
  useLayoutEffect(() => scrollToRevealed(), [reveal?.name]);

  function onScroll() {
    const now = viewOf(scroller.current!);
    // In this frame: a moment later, the user would have seen an empty stretch.
    if (!same(view, now)) flushSync(() => setView(now));
  }

  const drawn = rowsWithin(counts, view);
  return (
    <div ref={scroller} className="scroll" onScroll={onScroll}>
      {sections.map(({ id, head, count, row }, index) => {
        const { from, to } = drawn[index]!;
        return (
          <section key={id} style={{ height: `calc(var(--spacing-group) + ${count} * var(--spacing-row))` }}>
            {head}
            <div style={{ paddingTop: `calc(${from} * var(--spacing-row))` }}>
              {Array.from({ length: to - from }, (_, place) => row(from + place))}
            </div>
          </section>
        );
      })}
      {children}
    </div>
  );
}
