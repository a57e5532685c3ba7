"use client";

import {
  type KeyboardEventHandler,
  type MouseEvent,
  type ReactNode,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { useKeyDown } from "./events.ts";
import { useTabAsks } from "./kept-text.ts";
import { useTranslation } from "./language.tsx";
import { CONTAINED, isOnTop, LAYER, leaveField, useLayer } from "./layers.ts";
import { Button, cx } from "./ui.tsx";

type DialogProps = {
  /** Its accessible name. */
  label: string;
  onClose: () => void;
  role?: "dialog" | "alertdialog";
  layer?: number;
  width: number;
  className?: string;
  /** A press beside it, or closing the tab, would throw away what was written in it. */
  staysOpen?: boolean;
  /** Hears the keys of everything in it. */
  onKeyDown?: KeyboardEventHandler<HTMLElement>;
  children: ReactNode;
};

/**
 * A box over the dimmed page, for as long as it is rendered. It closes on Escape and on a press beside it. The
 * focus goes to the field with `autoFocus`, stays inside, and returns to where it was.
 */
export function Dialog({
  label,
  onClose,
  role = "dialog",
  layer = LAYER.dialog,
  width,
  className,
  staysOpen = false,
  onKeyDown,
  children,
}: DialogProps) {
  const scrim = useRef<HTMLDivElement>(null);
  const panel = useRef<HTMLDivElement>(null);
  const pressedBy = useRef<string>(null);
  useLayer({ panel, modal: true }, (cause, event) => {
    if (cause === "escape") return onClose();
    // A toast over the page is not beside the box.
    if (event.target === scrim.current) pressedBy.current = (event as PointerEvent).pointerType;
  });
  useTabAsks(() => staysOpen);
  /** The first press of a double click may have closed a menu over the box: that is enough. */
  const isMeant = (event: MouseEvent) => !staysOpen && event.target === scrim.current && event.detail < 2;
  const scrimEvents = {
    ...CONTAINED,
    onMouseDown(event: MouseEvent) {
      // The press would take the focus that goes back to where it was, also when it only closes a menu.
      if (event.target === scrim.current && pressedBy.current !== "touch") event.preventDefault();
      if (pressedBy.current !== "mouse") return;
      pressedBy.current = null;
      if (!isMeant(event)) return;
      leaveField(panel);
      onClose();
    },
    // The click of a tap comes late: with the scrim gone already it would press what lies under it.
    onClick(event: MouseEvent) {
      CONTAINED.onClick(event);
      if (pressedBy.current && isMeant(event)) onClose();
      pressedBy.current = null;
    },
  };
  useLayoutEffect(() => {
    if (!panel.current?.contains(document.activeElement)) panel.current?.focus();
  }, []);
  return createPortal(
    <div ref={scrim} className="scrim" style={{ zIndex: layer }} {...scrimEvents}>
      <div
        ref={panel}
        {...{ role, "aria-modal": true, "aria-label": label, onKeyDown }}
        tabIndex={-1}
        className={cx("dialog", className)}
        style={{ width }}
      >
        {children}
      </div>
    </div>,
    document.body,
  );
}

type ConfirmProps = {
  title: string;
  children: ReactNode;
  confirmLabel: string;
  danger?: boolean;
  /** A word that must be typed first, in the user's language. */
  typed?: string;
  onConfirm: () => void;
  onCancel: () => void;
};

/** Asks before a weighty step. */
export function ConfirmDialog({
  title,
  children,
  confirmLabel,
  danger,
  typed,
  onConfirm,
  onCancel,
}: ConfirmProps) {
  const t = useTranslation();
  const field = useId();
  const [text, setText] = useState("");
  const allowed = !typed || text.trim().toLowerCase() === typed.toLowerCase();
  const confirm = useRef<HTMLButtonElement>(null);
  const strayed = useRef(false);

  useKeyDown((event) => {
    if (event.isComposing || !isOnTop(confirm.current)) return;
    // Words typed at a question were meant for a search or a new task: the Enter that ends them is no answer.
    if (!typed && event.key.length === 1 && event.key !== " ") strayed.current = true;
    if (event.key !== "Enter" && !(event.key === " " && strayed.current)) return;
    const control = (event.target as Element).closest("a, button");
    if (control && control !== confirm.current) return;
    event.preventDefault();
    if (event.key === " ") return;
    if (allowed && !strayed.current) onConfirm();
    strayed.current = false;
  });

  const [before, after] = t("Type {0} to confirm", ["\n"]).split("\n");
  return (
    <Dialog role="alertdialog" label={title} layer={LAYER.confirm} width={440} onClose={onCancel}>
      <div className="min-h-0 overflow-y-auto px-5 pt-4 pb-5">
        <h2 className="font-medium text-fg text-view">{title}</h2>
        <div className="mt-2">{children}</div>
        {typed && (
          <div className="mt-4 grid gap-1.5">
            <label htmlFor={field} className="text-control text-mut">
              {before}
              <strong className="font-medium text-fg">{typed}</strong>
              {after}
            </label>
            <input
              id={field}
              className="field"
              autoFocus
              autoComplete="off"
              spellCheck={false}
              value={text}
              onChange={(event) => setText(event.target.value)}
            />
          </div>
        )}
      </div>
      <div className="dialog-foot justify-end">
        <Button variant="ghost" onClick={onCancel}>
          {t("Cancel")}
        </Button>
        <Button
          ref={confirm}
          variant={danger ? "danger" : "primary"}
          disabled={!allowed}
          autoFocus={!typed}
          onClick={onConfirm}
        >
          {confirmLabel}
        </Button>
      </div>
    </Dialog>
  );
}
