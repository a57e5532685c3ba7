import Link from "next/link";
import { type KeyboardEvent, type MouseEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { nowStamp } from "../../server/domain/dates.ts";
import type { AddDefaults } from "../shell/events.ts";
import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { isWriting, useEscape } from "../shell/layers.ts";
import { cx, IconButton } from "../shell/ui.tsx";
import { openAdd } from "../tasks/open.ts";

type PeriodProps = { unit: "week" | "month"; prev: string; next: string; today: string };

export function PeriodNav({ unit, prev, next, today }: PeriodProps) {
  const t = useTranslation();
  const before = t("Previous {0}", [t(unit)]);
  const after = t("Next {0}", [t(unit)]);
  return (
    <span className="flex flex-none items-center gap-0.5">
      <Link prefetch={false} className="icon-btn" href={prev} title={before} aria-label={before}>
        <Icon name="chevronLeft" />
      </Link>
      <Link prefetch={false} className="icon-btn" href={next} title={after} aria-label={after}>
        <Icon name="chevronRight" />
      </Link>
      <Link prefetch={false} className="btn ml-1 @max-xs/view:hidden" href={today}>
        {t("Today")}
      </Link>
    </span>
  );
}

type SwitchProps = { value: "month" | "week"; month: string; week: string };

export function ViewSwitch({ value, month, week }: SwitchProps) {
  const t = useTranslation();
  return (
    <nav className="segmented" aria-label={t("Calendar view")}>
      <Link prefetch={false} href={month} aria-current={value === "month" ? "page" : undefined}>
        {t("Month")}
      </Link>
      <Link prefetch={false} href={week} aria-current={value === "week" ? "page" : undefined}>
        {t("Week")}
      </Link>
    </nav>
  );
}

type AddProps = { label: string; shown?: boolean; onAdd: () => void; className?: string };

/** Adds a task to a day. It appears while the pointer is over the day, which has the class `group/day`. */
export function AddButton({ label, shown = false, onAdd, className }: AddProps) {
  const t = useTranslation();
  return (
    <IconButton
      label={t("New task on {0}", [label])}
      onClick={onAdd}
      className={cx(
        "size-5",
        !shown && "opacity-0 focus-visible:opacity-100 group-hover/day:opacity-100",
        className,
      )}
    >
      <Icon name="plus" size={12} />
    </IconButton>
  );
}

/** What any element needs to work as a button. */
export const pressable = (action: () => void) => ({
  role: "button",
  tabIndex: 0,
  onClick: action,
  onKeyDown(event: KeyboardEvent) {
    if (event.key !== "Enter" && event.key !== " ") return;
    event.preventDefault();
    action();
  },
});

const OPEN = "[role='menu'], [role='dialog'], [data-popup]";
const ITEM = "a, button, input, [role='button'], [role='dialog'], [data-item]";

/**
 * A click on the empty space of an element opens quick add: spread what `bind` gives on that element. Mark what lies
 * in it and isn't empty space with `data-item`, where it is no link or control.
 */
export function useAddOnClick() {
  // The press then only closes it.
  const pressedBesideOpen = useRef(false);
  return (defaultsOf: (click: MouseEvent<HTMLElement>) => AddDefaults | undefined) => ({
    onPointerDown() {
      pressedBesideOpen.current = document.querySelector(OPEN) !== null;
    },
    onClick(click: MouseEvent<HTMLElement>) {
      const item = (click.target as Element).closest(ITEM);
      const isSelecting = getSelection()?.isCollapsed === false;
      if (pressedBesideOpen.current || isSelecting || click.currentTarget.contains(item)) return;
      const defaults = defaultsOf(click);
      if (defaults) openAdd(defaults);
    },
  });
}

/**
 * The time, at most a minute old unless `every` says otherwise, in the form of the page's, with seconds or without. It
 * starts with that, and again whenever the page's data is read anew: the first refresh after midnight shows another day.
 */
export function useNow(ofPage: string, every = 60_000): string {
  const [tick, setTick] = useState({ ofPage, now: ofPage });
  useEffect(() => {
    const clock = setInterval(() => setTick({ ofPage, now: nowStamp().slice(0, ofPage.length) }), every);
    return () => clearInterval(clock);
  }, [ofPage, every]);
  return tick.ofPage === ofPage ? tick.now : ofPage;
}

/** The key of what is selected. Escape clears it, unless the user is writing. */
export function useSelection(initial: string | null) {
  const [selected, select] = useState(initial);
  useEscape(({ target }) => {
    if (!isWriting(target)) select(null);
  });
  return [selected, select] as const;
}

/** The inner width of the element that gets the ref, which stands as long as the calling component. */
export function useWidth<Element extends HTMLElement = HTMLDivElement>(initial: number) {
  const ref = useRef<Element>(null);
  const [width, setWidth] = useState(initial);
  useLayoutEffect(() => {
    const element = ref.current!;
    const measure = () => setWidth(element.clientWidth);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return [ref, width] as const;
}
