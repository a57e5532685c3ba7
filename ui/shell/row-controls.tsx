"use client";

import { type KeyboardEvent, useEffectEvent, useLayoutEffect, useRef } from "react";
import { Icon } from "./icons.tsx";
import type { PopoverAnchor } from "./layers.ts";
import { anchorOf } from "./popover.tsx";
import { afterPress } from "./presses.ts";
import { cx } from "./ui.tsx";

/* What the rows of areas and projects have in common, in the sidebar and in tables. */

export type InlineNameProps = {
  initial?: string;
  placeholder: string;
  /** `entered` says that Enter ended it, rather than the user going on elsewhere. */
  onSave: (name: string, entered: boolean) => void;
  onCancel: () => void;
  className?: string;
};

/** A name being written where it stands. */
export function InlineName({ initial = "", placeholder, onSave, onCancel, className }: InlineNameProps) {
  const field = useRef<HTMLInputElement>(null);
  useLayoutEffect(() => {
    // Selecting alone would leave it out of sight at the end of a long list.
    field.current!.focus();
    field.current!.select();
  }, []);
  const finished = useRef(false);
  const finish = (typed: string | null, entered = false) => {
    // Enter takes the field away, which then loses the focus too.
    if (finished.current) return;
    finished.current = true;
    const name = typed?.trim();
    if (name && name !== initial) onSave(name, entered);
    else onCancel();
  };
  const leave = useEffectEvent(() => {
    const { value } = field.current!;
    // In development React takes every new field away once and puts it back.
    if (value !== initial) finish(value);
  });
  // Going back takes the field away with its page. A layout effect ends while it is still there.
  useLayoutEffect(() => {
    const onGone = () => leave();
    window.addEventListener("pagehide", onGone);
    return () => {
      window.removeEventListener("pagehide", onGone);
      leave();
    };
  }, []);
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.nativeEvent.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
    event.preventDefault();
    event.stopPropagation();
    finish(event.key === "Enter" ? event.currentTarget.value : null, true);
  };
  return (
    <input
      className={cx("field h-6 min-w-0 flex-1 bg-panel px-1.5 text-fg", className)}
      ref={field}
      defaultValue={initial}
      placeholder={placeholder}
      aria-label={placeholder}
      onBlur={({ currentTarget: { value } }) => afterPress(() => finish(value))}
      onKeyDown={onKeyDown}
    />
  );
}

type MoreButtonProps = {
  label: string;
  open: boolean;
  onOpen: (anchor: PopoverAnchor) => void;
  onClose: () => void;
  className?: string;
};

/** Opens a row's menu, and closes it again. */
export function MoreButton({ label, open, onOpen, onClose, className }: MoreButtonProps) {
  // The press that begins a click here has closed the menu before the click arrives.
  const pressedOpen = useRef(false);
  return (
    <button
      type="button"
      className={cx("icon-btn reveal", className)}
      aria-label={label}
      title={label}
      aria-haspopup="menu"
      aria-expanded={open}
      onPointerDown={() => {
        pressedOpen.current = open;
      }}
      onClick={(event) => {
        event.preventDefault();
        if (open || pressedOpen.current) onClose();
        else onOpen(anchorOf(event.currentTarget));
        pressedOpen.current = false;
      }}
    >
      <Icon name="more" size={15} />
    </button>
  );
}
