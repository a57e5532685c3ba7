"use client";

import Link from "next/link";
import { type MouseEvent, type ReactNode, useCallback, useRef, useState } from "react";
import { type Cause, LAYER, type PopoverAnchor, placePopover, type Size, windowSize } from "./layers.ts";
import { cx, Floating, MenuRow } from "./ui.tsx";

export function anchorOf(element: Element): PopoverAnchor {
  const box = element.getBoundingClientRect();
  return { x: box.left, y: box.top, w: box.width, h: box.height };
}

type PopoverProps = {
  anchor: PopoverAnchor;
  /** It never removes itself: its caller stops rendering it. */
  onClose: (cause: Cause) => void;
  width?: number;
  className?: string;
  children: ReactNode;
};

/** A small menu beside a point or an element. */
export function Popover({ anchor, onClose, width = 232, className, children }: PopoverProps) {
  const { x, y, w = 0, h = 0 } = anchor;
  const place = useCallback((content: Size) => placePopover({ x, y, w }, content, windowSize()), [x, y, w]);
  return (
    <Floating
      layer={LAYER.popover}
      role="menu"
      width={width}
      place={place}
      follows
      holder={() => document.elementFromPoint(x + w / 2, y + h / 2)}
      onClose={onClose}
      className={className}
    >
      {children}
    </Floating>
  );
}

/**
 * A popover and the button that opens and closes it: spread `trigger` on the button and render the popover while
 * there is an `anchor`. `at` chooses another place than beside the button.
 */
export function usePopover(at: (button: Element) => PopoverAnchor = anchorOf) {
  const [anchor, setAnchor] = useState<PopoverAnchor | null>(null);
  // The press that begins a click on the button has closed the popover before the click arrives.
  const pressedOpen = useRef(false);
  return {
    anchor,
    close: () => setAnchor(null),
    trigger: {
      "aria-haspopup": "menu" as const,
      "aria-expanded": anchor !== null,
      onPointerDown: () => {
        pressedOpen.current = anchor !== null;
      },
      onClick: (event: MouseEvent) => {
        const wasOpen = anchor !== null || pressedOpen.current;
        // The second click of a double one leaves it as the first made it.
        const opens = event.detail > 1 ? wasOpen : !wasOpen;
        setAnchor(opens ? at(event.currentTarget) : null);
        pressedOpen.current = false;
      },
    },
  };
}

type RowProps = {
  icon?: ReactNode;
  hint?: ReactNode;
  danger?: boolean;
  /** For a row that opens others below it. */
  expanded?: boolean;
  children: ReactNode;
};

/** Its caller closes the popover, where the click should. */
export function PopoverItem({
  icon,
  hint,
  danger,
  expanded,
  onClick,
  children,
}: RowProps & { onClick: (event: MouseEvent) => void }) {
  return (
    <button
      type="button"
      role="menuitem"
      aria-expanded={expanded}
      className={cx("menu-item", danger && "danger")}
      onClick={onClick}
    >
      <MenuRow icon={icon} label={children} hint={hint} />
    </button>
  );
}

export function PopoverLink({
  icon,
  href,
  onClick,
  children,
}: Pick<RowProps, "icon" | "children"> & { href: string; onClick?: () => void }) {
  return (
    <Link href={href} prefetch={false} role="menuitem" className="menu-item" onClick={onClick}>
      <MenuRow icon={icon} label={children} />
    </Link>
  );
}

export function PopoverLabel({ children }: { children: ReactNode }) {
  return <div className="truncate px-2.5 pt-1.5 pb-1 text-caption text-mut2">{children}</div>;
}

export function PopoverSeparator() {
  return <hr className="my-1 border-line2" />;
}
