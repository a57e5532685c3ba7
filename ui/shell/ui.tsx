"use client";

import {
  type ComponentProps,
  cloneElement,
  type HTMLAttributes,
  type ReactElement,
  type ReactNode,
  type RefObject,
  useCallback,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { send, type Toast, useShellEvent } from "./events.ts";
import { useTranslation } from "./language.tsx";
import {
  type Cause,
  CONTAINED,
  LAYER,
  leaveField,
  type Place,
  placeMenu,
  type Size,
  useLayer,
  windowSize,
} from "./layers.ts";

/** Joins class names and skips what is false, empty or missing. */
export function cx(...parts: (string | false | null | undefined)[]): string {
  return parts.filter(Boolean).join(" ");
}

type ButtonProps = ComponentProps<"button">;

/** While a focused button is disabled, such as by what it has just begun, it keeps the focus. */
export function PlainButton({ disabled = false, onClick, onFocus, onBlur, ...rest }: ButtonProps) {
  const [isFocused, setFocused] = useState(false);
  const isHeld = disabled && isFocused;
  return (
    <button
      type="button"
      {...rest}
      {...(isHeld ? { "aria-disabled": true } : { disabled })}
      onClick={isHeld ? (event) => event.preventDefault() : onClick}
      onFocus={(event) => {
        setFocused(true);
        onFocus?.(event);
      }}
      onBlur={(event) => {
        setFocused(false);
        onBlur?.(event);
      }}
    />
  );
}

export function Button({
  variant = "outline",
  size = "md",
  className,
  ...rest
}: ButtonProps & { variant?: "outline" | "ghost" | "primary" | "danger"; size?: "sm" | "md" }) {
  const look = cx("btn", variant !== "outline" && variant, size === "sm" && "small", className);
  return <PlainButton className={look} {...rest} />;
}

export function IconButton({ label, className, ...rest }: ButtonProps & { label: string }) {
  return <PlainButton className={cx("icon-btn", className)} aria-label={label} title={label} {...rest} />;
}

export function Dot({ color, size = 8 }: { color: string; size?: number }) {
  return <span className="flex-none rounded-full" style={{ width: size, height: size, background: color }} />;
}

export function Kbd({ children }: { children: ReactNode }) {
  return <kbd className="kbd">{children}</kbd>;
}

export function Segmented<Value extends string>({
  value,
  options,
  onChange,
}: {
  value: Value;
  /** The name says more than a short label, the hint what it means. */
  options: readonly { value: Value; label: ReactNode; name?: string; hint?: string }[];
  onChange: (value: Value) => void;
}) {
  return (
    <div className="segmented">
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          aria-label={option.name}
          aria-pressed={option.value === value}
          title={option.hint}
          onClick={() => onChange(option.value)}
        >
          {option.label}
        </button>
      ))}
    </div>
  );
}

export function Switch({
  on,
  onChange,
  label,
}: {
  on: boolean;
  onChange: (on: boolean) => void;
  label: string;
}) {
  return (
    <button
      type="button"
      role="switch"
      className="switch"
      aria-checked={on}
      aria-label={label}
      onClick={() => onChange(!on)}
    />
  );
}

type FloatingProps = Omit<HTMLAttributes<HTMLDivElement>, "onClick"> & {
  layer: number;
  width: number;
  /** Where it stands, given its size. A new function places it again, so keep the one you have. */
  place: (content: Size) => Place;
  /** Places it again whenever its own size changes. */
  follows?: boolean;
  /** The control that opens and closes it. Without one every press outside closes it. */
  trigger?: RefObject<HTMLElement | null>;
  /** What it hangs on, where that isn't the trigger. */
  holder?: () => Element | null;
  onClose: (cause: Cause) => void;
};

/** A panel over the page, for as long as it is rendered: the ground of menus, popovers and date popups. */
export function Floating({
  layer,
  width,
  place,
  follows = false,
  trigger,
  holder,
  onClose,
  className,
  style,
  ...rest
}: FloatingProps) {
  const panel = useRef<HTMLDivElement>(null);
  const [at, setAt] = useState<Place>({ left: -9999, top: -9999, width });
  useLayer({ panel, trigger, holder }, (cause) => {
    if (cause !== "escape") leaveField(panel);
    onClose(cause);
  });
  useLayoutEffect(() => {
    const element = panel.current!;
    const measure = () => {
      const borders = element.offsetHeight - element.clientHeight;
      setAt(place({ width, height: element.scrollHeight + borders }));
    };
    measure();
    if (!follows) return;
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [place, width, follows]);
  return createPortal(
    <div
      ref={panel}
      className={cx("menu", className)}
      style={{ ...style, ...at, zIndex: layer }}
      {...CONTAINED}
      {...rest}
    />,
    document.body,
  );
}

type RowParts = { icon?: ReactNode; label: ReactNode; hint?: ReactNode };

/** What stands in a row of a menu, whether that is a button or a link. */
export function MenuRow({ icon, label, hint }: RowParts) {
  return (
    <>
      {icon && <span className="icon">{icon}</span>}
      <span className="min-w-0 flex-1 truncate">{label}</span>
      {hint && <span className="hint">{hint}</span>}
    </>
  );
}

export type MenuItem<Value extends string = string> = RowParts & { value: Value; disabled?: boolean };

type MenuProps<Value extends string> = {
  /** The button that opens it. */
  trigger: ReactElement<ButtonProps>;
  items: readonly MenuItem<Value>[];
  onSelect: (value: Value) => void;
  align?: "left" | "right";
  width?: number;
  className?: string;
};

export function Menu<Value extends string>({
  trigger,
  items,
  onSelect,
  align = "left",
  width = 220,
  className,
}: MenuProps<Value>) {
  const wrapper = useRef<HTMLSpanElement>(null);
  const [open, setOpen] = useState(false);
  const place = useCallback(
    (content: Size) => placeMenu(wrapper.current!.getBoundingClientRect(), content, windowSize(), align),
    [align],
  );
  return (
    <span ref={wrapper} className={cx("inline-flex", className)}>
      {cloneElement(trigger, {
        "aria-haspopup": "menu",
        "aria-expanded": open,
        onClick: () => setOpen(!open),
      })}
      {open && (
        <Floating
          layer={LAYER.menu}
          role="menu"
          width={width}
          place={place}
          trigger={wrapper}
          onClose={() => setOpen(false)}
        >
          {items.map((item) => (
            <button
              key={item.value}
              type="button"
              role="menuitem"
              className="menu-item"
              disabled={item.disabled}
              onClick={() => {
                onSelect(item.value);
                setOpen(false);
              }}
            >
              <MenuRow {...item} />
            </button>
          ))}
        </Floating>
      )}
    </span>
  );
}

/** Tells the user how something went. Lost when the page has no `Toaster`. */
export function toast(text: string, kind: Toast["kind"] = "info", words?: string): void {
  send("ombrisk:toast", { text, kind, words });
}

/** For how long a failure shows, in milliseconds. */
export const ERROR_SHOWN = 6000;

/** Shows the toasts of its page: one in each layout. One with words of the user's stays until they close it. */
export function Toaster() {
  const t = useTranslation();
  const count = useRef(0);
  const [toasts, setToasts] = useState<(Toast & { id: number })[]>([]);
  const close = (id: number) => setToasts((all) => all.filter((toast) => toast.id !== id));
  useShellEvent("ombrisk:toast", (toast) => {
    const id = ++count.current;
    setToasts((all) => [...all, { ...toast, id }]);
    if (!toast.words) setTimeout(() => close(id), toast.kind === "error" ? ERROR_SHOWN : 3500);
  });
  return (
    <div
      className="pointer-events-none fixed right-4 bottom-4 grid justify-items-end gap-2 max-md:left-4"
      style={{ zIndex: LAYER.toast }}
    >
      {toasts.map(({ id, text, kind, words }) => (
        <div
          key={id}
          role="status"
          className={cx("toast", kind === "error" && "error", words && "flex-wrap")}
        >
          <Dot color={kind === "error" ? "var(--danger)" : "var(--accent)"} size={6} />
          {t.generated(text)}
          {words && (
            <>
              <textarea
                readOnly
                aria-label={t("What you were writing")}
                className="field field-sizing-content max-h-[30dvh] resize-none text-fg2"
                value={words}
              />
              <Button size="sm" onClick={() => close(id)}>
                {t("Close")}
              </Button>
            </>
          )}
        </div>
      ))}
    </div>
  );
}
