import { useRouter } from "next/navigation";
import {
  type RefObject,
  useCallback,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useTransition,
} from "react";
import type { TimelineFrame } from "../../../server/app/data/timeline.ts";
import { dayDiff } from "../../../server/domain/dates.ts";
import { DAYS, type ZOOMS, type Zoom } from "../../../server/domain/day-axis.ts";
import { showAddress } from "../../shell/refresh.ts";
import {
  dayPlace,
  dayWidth,
  hasRoomAround,
  type Moment,
  nextMiddle,
  positionOn,
  scaleOf,
  todayPlace,
} from "./scale.ts";

type AxisOptions = Pick<TimelineFrame, "from" | "focus"> & {
  now: string;
  zoom: Zoom;
  /** What scrolls, and its inner width. */
  box: RefObject<HTMLElement | null>;
  boxW: number;
  /** The width of the names' column, which stays at its left edge. */
  namesW: number;
  /** Whether the rows are there to be scrolled. */
  isDrawn: boolean;
};

const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most));

/**
 * The axis as the user has zoomed and scrolled it. It has a limited number of days: near their end the page is asked
 * to lay it around the days in view, which stay where they are.
 */
export function useAxis({ from, focus, now, zoom: firstZoom, box, boxW, namesW, isDrawn }: AxisOptions) {
  const router = useRouter();
  const [loading, startLoading] = useTransition();
  const [zoom, setZoom] = useState(firstZoom);
  // What lies at the left edge. Until it is known the axis opens on its focus.
  const [edge, setEdge] = useState<Moment | null>(null);

  const viewW = Math.max(1, boxW - namesW);
  const dayW = dayWidth(zoom, viewW);
  const scale = useMemo(() => scaleOf(from, dayW, now), [from, dayW, now]);
  const opening = focus ? dayPlace(dayDiff(from, focus), dayW, viewW) : todayPlace(scale, viewW);
  const left = edge ? positionOn(from, edge) : opening;
  const shown = viewW / dayW;
  const scrollLeft = clamp(left * dayW, 0, scale.gridW - viewW);

  // biome-ignore lint/correctness/useExhaustiveDependencies: where the user scrolls to is there already
  useLayoutEffect(() => {
    const element = box.current!;
    if (!isDrawn || element.clientWidth !== boxW) return;
    element.scrollLeft = scrollLeft;
    setEdge((known) => known ?? { from, position: left });
  }, [from, dayW, boxW, isDrawn]);

  const drawn = useRef(scale);
  useLayoutEffect(() => {
    drawn.current = scale;
  }, [scale]);
  const momentAt = useCallback(
    (clientX: number): Moment => {
      const { from, dayW } = drawn.current;
      const { left } = box.current!.getBoundingClientRect();
      return { from, position: (clientX - left - namesW + box.current!.scrollLeft) / dayW };
    },
    [box, namesW],
  );

  // Whether the days that are being loaded lie elsewhere. What still scrolls until then leads nowhere.
  const jumps = useRef(false);

  /** Asks the page for the days around one, or around today. The view stays where it is unless it gets a new edge. */
  const load = useCallback(
    (middle: string | null, edge?: Moment | null) => {
      startLoading(() => {
        if (edge !== undefined) {
          jumps.current = true;
          setEdge(edge);
        }
        const address = new URL(location.href);
        address.searchParams.delete("from");
        if (middle) address.searchParams.set("at", middle);
        else address.searchParams.delete("at");
        router.replace(address.pathname + address.search, { scroll: false });
      });
    },
    [router],
  );

  const middle = edge && nextMiddle(from, left, shown);
  useEffect(() => {
    if (middle && !loading) load(middle);
  }, [middle, loading, load]);

  useAddress(zoom, loading);

  /** Keeps the day that lies `x` pixels from the left edge where it is. */
  function zoomTo(next: Zoom, x = viewW / 2) {
    const seen = loading ? left : scrollLeft / dayW;
    const wanted = typeof next === "number" ? dayWidth(next, viewW) : next;
    setZoom(wanted);
    setEdge({ from, position: seen + x / dayW - x / dayWidth(wanted, viewW) });
  }

  const onWheel = useEffectEvent((wheel: WheelEvent) => {
    const overDays = (wheel.target as Element).closest("[data-zooms]") !== null;
    const turnsDown = Math.abs(wheel.deltaX) <= Math.abs(wheel.deltaY);
    if (!wheel.ctrlKey && !wheel.metaKey && !(overDays && turnsDown)) return;
    wheel.preventDefault();
    const delta = wheel.deltaY * ([1, 33, 400][wheel.deltaMode] ?? 1);
    const x = wheel.clientX - box.current!.getBoundingClientRect().left - namesW;
    zoomTo(dayW * Math.exp(-0.0025 * delta), Math.max(0, x));
  });
  useEffect(() => {
    const element = box.current!;
    const listener = (wheel: WheelEvent) => onWheel(wheel);
    element.addEventListener("wheel", listener, { passive: false });
    return () => element.removeEventListener("wheel", listener);
  }, [box]);

  // Where the view is on its way to. Another press of the button goes on from there.
  const goal = useRef<Moment | null>(null);

  useEffect(() => {
    if (loading || !jumps.current) return;
    jumps.current = false;
    goal.current = null;
  }, [loading]);

  function glideTo(position: number) {
    goal.current = { from, position: clamp(position, 0, DAYS - shown) };
    const still = matchMedia("(prefers-reduced-motion: reduce)").matches;
    box.current!.scrollTo({ left: position * dayW, behavior: still ? "instant" : "smooth" });
  }

  return {
    scale,
    zoom,
    zoomTo: (next: keyof typeof ZOOMS) => zoomTo(next),
    viewW,
    scrollLeft,
    /** Earlier with -1, later with 1. */
    turn(way: -1 | 1) {
      const position = (goal.current ? positionOn(from, goal.current) : left) + way * 0.8 * shown;
      const middle = nextMiddle(from, position, shown);
      if (!middle) return glideTo(position);
      goal.current = { from, position };
      load(middle, goal.current);
    },
    showToday() {
      if (hasRoomAround(scale.nowPos)) glideTo(todayPlace(scale, viewW));
      else {
        goal.current = null;
        load(null, null);
      }
    },
    /** The point in time under the pointer. */
    momentAt,
    onScroll() {
      if (jumps.current) return;
      const scrolled = box.current!.scrollLeft;
      if (Math.abs(scrolled - scrollLeft) >= 1) setEdge({ from, position: scrolled / dayW });
    },
    onScrollEnd() {
      if (!jumps.current) goal.current = null;
    },
  };
}

const WRITES_APART = 100;

/** Keeps the zoom in the address, so that a reload shows it again. Browsers limit how often that may change. */
function useAddress(zoom: Zoom, loading: boolean) {
  const written = useRef(0);
  useEffect(() => {
    // It would call off the page that is being loaded.
    if (loading) return;
    const timer = setTimeout(
      () => {
        const address = new URL(location.href);
        address.searchParams.delete("zoom");
        address.searchParams.delete("dw");
        if (typeof zoom === "number") address.searchParams.set("dw", String(Math.round(zoom * 10) / 10));
        else if (zoom !== "month") address.searchParams.set("zoom", zoom);
        if (address.href === location.href) return;
        written.current = performance.now();
        showAddress(address);
      },
      Math.max(0, written.current + WRITES_APART - performance.now()),
    );
    return () => clearTimeout(timer);
  }, [zoom, loading]);
}
