import { type MouseEvent, useRef } from "react";
import type { AddDefaults } from "../shell/events.ts";
import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { cx, IconButton } from "../shell/ui.tsx";
import { openAdd } from "../tasks/open.ts";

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
