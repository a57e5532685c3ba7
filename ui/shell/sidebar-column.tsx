"use client";

import { usePathname } from "next/navigation";
import {
  type CSSProperties,
  type MouseEvent,
  type PointerEvent,
  type KeyboardEvent as ReactKeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { useKeyDown, useShellEvent } from "./events.ts";
import { useTranslation } from "./language.tsx";
import { LAYER, useEscape, useLayer } from "./layers.ts";
import { useIsNarrow } from "./narrow.ts";
import {
  clampSidebarWidth,
  DEFAULT_SIDEBAR,
  readSidebarState,
  useSidebarState,
  writeSidebarState,
} from "./sidebar-state.ts";
import { cx } from "./ui.tsx";

/** A click that opens a page here, and neither selects nor opens a tab. */
export const isPlainClick = (event: MouseEvent) => !(event.ctrlKey || event.metaKey || event.shiftKey);

type ColumnProps = {
  /** A menu of the column is open, or a name in it being written: that holds a column that only peeks. */
  busy: boolean;
  /** The user goes elsewhere: a link was followed, or Escape pressed. */
  onLeave: () => void;
  children: ReactNode;
};

/**
 * The column's room: as wide as it was dragged, hidden and then peeking from the window's edge, or a drawer where
 * the window is narrow.
 */
export function SidebarColumn({ busy, onLeave, children }: ColumnProps) {
  const t = useTranslation();
  const column = useRef<HTMLElement>(null);
  const isNarrow = useIsNarrow();
  const { width, hidden } = useSidebarState();
  const [dragged, setDragged] = useState<number | null>(null);
  const [drawer, setDrawer] = useState(false);
  const [peek, setPeek] = useState(false);

  useEffect(() => {
    // React takes the column over as the server drew it, not as the script behind it has changed it since.
    const { width, hidden } = readSidebarState();
    column.current!.style.setProperty("--width", `${width}px`);
    column.current!.classList.toggle("hides", hidden);
  }, []);

  useShellEvent("ombrisk:menu", () => setDrawer(!drawer));
  const leave = () => {
    setDrawer(false);
    setPeek(false);
    onLeave();
  };
  useEscape(leave);
  // What is made or found opens its page without a link of the column.
  const path = usePathname();
  // biome-ignore lint/correctness/useExhaustiveDependencies: every new page closes it
  useEffect(() => setDrawer(false), [path]);

  useKeyDown((event) => {
    const { key, ctrlKey, metaKey, altKey, shiftKey, target } = event;
    if (key.toLowerCase() !== "b" || !(ctrlKey || metaKey) || altKey || shiftKey) return;
    // There the keys make text bold.
    if (target instanceof HTMLElement && target.isContentEditable) return;
    event.preventDefault();
    if (isNarrow) return setDrawer(!drawer);
    setPeek(false);
    writeSidebarState({ hidden: !readSidebarState().hidden });
  });

  useEffect(() => {
    // The pointer may have left meanwhile.
    if (!busy && !column.current?.matches(":hover")) setPeek(false);
  }, [busy]);

  const onClickCapture = (event: MouseEvent) => {
    const target = event.target as Element;
    if (isPlainClick(event) && target.closest("a")) leave();
    else if (target.closest("[data-closes-drawer]")) setDrawer(false);
  };

  const isDrawer = isNarrow && drawer;
  return (
    <>
      {isDrawer && (
        <>
          {/* biome-ignore lint/a11y/noStaticElementInteractions: Escape closes the drawer too */}
          {/* biome-ignore lint/a11y/useKeyWithClickEvents: as above */}
          <div className="scrim" style={{ zIndex: LAYER.drawer }} onClick={() => setDrawer(false)} />
          <DrawerLayer column={column} onClose={leave} />
        </>
      )}
      {/* The edge and the column are one: a quick pointer is gone before the column has come. Pointer events would
          say that the pointer leaves as soon as it drags a row. */}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: Ctrl+B shows the column too */}
      <div
        className="contents"
        onMouseEnter={() => setPeek(hidden)}
        onMouseLeave={() => !busy && setPeek(false)}
      >
        <div className="sidebar-strip" />
        <nav
          ref={column}
          aria-label={t("Main")}
          // The server doesn't know the user's width; the script behind the sidebar does.
          suppressHydrationWarning
          className={cx("sidebar", drawer && "drawn", hidden && (peek ? "peeks" : "hides"))}
          style={{ "--width": `${dragged ?? width}px` } as CSSProperties}
          onClickCapture={onClickCapture}
        >
          {children}
          {!hidden && <Resizer width={dragged ?? width} onDrag={setDragged} />}
        </nav>
      </div>
    </>
  );
}

/** Keeps the focus in the open drawer, and gives it back to what opened it. */
function DrawerLayer({ column, onClose }: { column: RefObject<HTMLElement | null>; onClose: () => void }) {
  useLayoutEffect(() => {
    const drawer = column.current!;
    drawer.querySelector("button")?.focus();
    return () =>
      // While it slides out it would still hold the focus. React restores that until it has redrawn the page.
      queueMicrotask(() => {
        const { activeElement } = document;
        if (activeElement instanceof HTMLElement && drawer.contains(activeElement)) activeElement.blur();
      });
  }, [column]);
  useLayer({ panel: column, modal: true }, (cause) => cause === "escape" && onClose());
  return null;
}

/** Narrower than this the column isn't worth its room. */
const HIDES_BELOW = 120;
const KEY_STEP = 16;

/** The column's right edge. */
function Resizer({ width, onDrag }: { width: number; onDrag: (width: number | null) => void }) {
  const t = useTranslation();
  const drag = useRef<{ grip: number; raw: number } | null>(null);
  const onPointerDown = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { grip: width - event.clientX, raw: width };
  };
  const onPointerMove = (event: PointerEvent) => {
    if (!drag.current) return;
    drag.current.raw = drag.current.grip + event.clientX;
    onDrag(clampSidebarWidth(drag.current.raw));
  };
  const onEnd = () => {
    if (!drag.current) return;
    const { raw } = drag.current;
    drag.current = null;
    writeSidebarState(raw < HIDES_BELOW ? { hidden: true } : { width: clampSidebarWidth(raw) });
    onDrag(null);
  };
  const onKeyDown = (event: ReactKeyboardEvent) => {
    const step = { ArrowLeft: -KEY_STEP, ArrowRight: KEY_STEP }[event.key];
    if (!step) return;
    event.preventDefault();
    writeSidebarState({ width: clampSidebarWidth(width + step) });
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't be moved
    <div
      role="separator"
      tabIndex={0}
      aria-orientation="vertical"
      aria-label={t("Sidebar width")}
      aria-valuenow={width}
      aria-valuemin={clampSidebarWidth(0)}
      aria-valuemax={clampSidebarWidth(Infinity)}
      title={t("Drag to resize, double-click to reset. Ctrl+B hides the sidebar.")}
      className="sidebar-edge"
      onPointerDown={onPointerDown}
      onPointerMove={onPointerMove}
      onPointerUp={onEnd}
      onPointerCancel={onEnd}
      onDoubleClick={() => writeSidebarState({ width: DEFAULT_SIDEBAR.width })}
      onKeyDown={onKeyDown}
    />
  );
}
