"use client";

import Link from "next/link";
import { usePathname } from "next/navigation";
import {
  type CSSProperties,
  type MouseEvent,
  type PointerEvent,
  type KeyboardEvent as ReactKeyboardEvent,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from "react";
import type { ShellData } from "../../server/app/data/shell.ts";
import { send, useShellEvent } from "./events.ts";
import { Icon, type IconName } from "./icons.tsx";
import { useTranslation } from "./language.tsx";
import { useEscape } from "./layers.ts";
import { isPlainClick, SidebarAreas } from "./sidebar-areas.tsx";
import type { Selection } from "./sidebar-order.ts";
import { clampSidebarWidth, readSidebarState, useSidebarState, writeSidebarState } from "./sidebar-state.ts";
import { ThemeToggle } from "./theme.tsx";
import { cx, IconButton } from "./ui.tsx";

/** Quick add, with what the page makes new tasks start with. */
export const openQuickAdd = () => send("ombrisk:new");

const isNarrow = () => matchMedia("(max-width: 767.98px)").matches;

/** Narrower than this the column isn't worth its room. */
const HIDES_BELOW = 120;
const KEY_STEP = 16;

type NavLink = { name: string; href: string; icon: IconName; count?: "inbox" | "today" };
const LINKS: NavLink[] = [
  { name: "Inbox", href: "/inbox", icon: "inbox", count: "inbox" },
  { name: "Today", href: "/today", icon: "sun", count: "today" },
  { name: "Upcoming", href: "/upcoming", icon: "clock" },
  { name: "Calendar", href: "/calendar", icon: "calendar" },
  { name: "Timeline", href: "/timeline", icon: "timeline" },
  { name: "Projects", href: "/projects", icon: "box" },
  { name: "Roadmap", href: "/roadmap", icon: "roadmap" },
];

export function Sidebar({ areas, projects, counts, usage }: ShellData) {
  const t = useTranslation();
  const path = usePathname();
  const { width, hidden } = useSidebarState();
  const [dragged, setDragged] = useState<number | null>(null);
  const [drawer, setDrawer] = useState(false);
  const [peek, setPeek] = useState(false);
  const [menuOpen, setMenuOpen] = useState(false);
  const [selection, setSelection] = useState<Selection | null>(null);

  useShellEvent("ombrisk:menu", () => setDrawer(!drawer));
  const leave = () => {
    setDrawer(false);
    setPeek(false);
    setSelection(null);
  };
  useEscape(leave);
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    if (
      event.key.toLowerCase() !== "b" ||
      !(event.ctrlKey || event.metaKey) ||
      event.altKey ||
      event.shiftKey
    ) {
      return;
    }
    // There the keys make text bold.
    if ((event.target as HTMLElement).isContentEditable) return;
    event.preventDefault();
    if (isNarrow()) return setDrawer(!drawer);
    setPeek(false);
    writeSidebarState({ hidden: !readSidebarState().hidden });
  });
  useEffect(() => {
    const hear = (event: KeyboardEvent) => onKey(event);
    window.addEventListener("keydown", hear);
    return () => window.removeEventListener("keydown", hear);
  }, []);

  const onClickCapture = (event: MouseEvent) => {
    if (isPlainClick(event) && (event.target as Element).closest("a")) leave();
  };
  const fromTop = (open: () => void) => () => {
    setDrawer(false);
    open();
  };
  const isCurrent = (href: string) => path === href || path.startsWith(`${href}/`);

  return (
    <>
      {hidden && !peek && (
        <div
          className="absolute inset-y-0 left-0 z-(--layer) w-2 max-md:hidden"
          onPointerEnter={() => setPeek(true)}
        />
      )}
      {drawer && (
        // biome-ignore lint/a11y/noStaticElementInteractions: Escape closes the drawer too
        // biome-ignore lint/a11y/useKeyWithClickEvents: as above
        <div className="scrim md:hidden" style={{ zIndex: 39 }} onClick={() => setDrawer(false)} />
      )}
      <nav
        aria-label={t("Main")}
        className={cx("sidebar", drawer && "drawn", hidden && "hides", hidden && peek && "peeks")}
        style={{ "--width": `${dragged ?? width}px` } as CSSProperties}
        onClickCapture={onClickCapture}
        onPointerLeave={() => !menuOpen && setPeek(false)}
      >
        <div className="mb-2 flex flex-none gap-1.5">
          <button
            type="button"
            className="side-row flex-1 border border-line2"
            aria-label={t("Search (Ctrl+K)")}
            title={t("Search (Ctrl+K)")}
            onClick={fromTop(() => send("ombrisk:palette"))}
          >
            <Icon name="search" size={14} />
            <span className="flex-1">{t("Search")}</span>
            <span className="hint max-md:hidden">{/* not translated */ "Ctrl K"}</span>
          </button>
          <IconButton
            className="size-side border border-line2"
            label={t("New task (C)")}
            onClick={fromTop(openQuickAdd)}
          >
            <Icon name="pen" />
          </IconButton>
        </div>
        {LINKS.map(({ name, href, icon, count }) => (
          <Link
            key={href}
            href={href}
            prefetch={false}
            className="side-row"
            aria-current={isCurrent(href) ? "page" : undefined}
          >
            <Icon name={icon} />
            <span className="flex-1">{t(name)}</span>
            {count && counts[count] > 0 && <span className="num">{counts[count]}</span>}
          </Link>
        ))}
        <SidebarAreas
          {...{ areas, projects, usage, path, selection }}
          onSelect={setSelection}
          onMenu={setMenuOpen}
        />
        <div className="mt-auto flex flex-none items-center gap-1 pt-2">
          <Link
            href="/settings"
            prefetch={false}
            className="side-row flex-1"
            aria-current={isCurrent("/settings") ? "page" : undefined}
          >
            <Icon name="settings" />
            {t("Settings")}
          </Link>
          <ThemeToggle />
        </div>
        {!hidden && <Resizer width={dragged ?? width} onDrag={setDragged} />}
      </nav>
    </>
  );
}

/** The column's right edge. */
function Resizer({ width, onDrag }: { width: number; onDrag: (width: number | null) => void }) {
  const t = useTranslation();
  const from = useRef<{ x: number; width: number } | null>(null);
  const raw = (event: PointerEvent) => from.current!.width + event.clientX - from.current!.x;
  const onPointerDown = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    from.current = { x: event.clientX, width };
  };
  const onEnd = (event: PointerEvent) => {
    if (!from.current) return;
    const dragged = raw(event);
    const moved = event.clientX !== from.current.x;
    from.current = null;
    if (dragged < HIDES_BELOW) writeSidebarState({ hidden: true });
    else if (moved) writeSidebarState({ width: clampSidebarWidth(dragged) });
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
      aria-valuemin={200}
      aria-valuemax={480}
      title={t("Drag to resize, double-click to reset. Ctrl+B hides the sidebar.")}
      className="sidebar-edge"
      onPointerDown={onPointerDown}
      onPointerMove={(event) => from.current && onDrag(clampSidebarWidth(raw(event)))}
      onPointerUp={onEnd}
      onPointerCancel={onEnd}
      onDoubleClick={() => writeSidebarState({ width: 240 })}
      onKeyDown={onKeyDown}
    />
  );
}
