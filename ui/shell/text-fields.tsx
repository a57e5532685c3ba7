import { type KeyboardEvent, useRef } from "react";
import { useVanish } from "./events.ts";
import { Icon } from "./icons.tsx";
import { afterPress, once } from "./presses.ts";
import { cx, IconButton } from "./ui.tsx";

type TextProps = {
  /** The accessible name. */
  label: string;
  text: string;
  write: (text: string) => void;
  className?: string;
};

export const isEnter = (event: KeyboardEvent) => event.key === "Enter" && !event.nativeEvent.isComposing;

type GrowingProps = TextProps & {
  leave?: () => void;
  /** What Enter does. Without it Enter leaves the field. */
  enter?: () => void;
  placeholder?: string;
  maxLength?: number;
};

/** One line of words that wraps where it must. */
export function GrowingText({ label, text, write, leave, enter, className, ...rest }: GrowingProps) {
  const end = useRef<HTMLSpanElement>(null);
  return (
    <div className={cx("growing-text", className)} data-text={text}>
      <textarea
        aria-label={label}
        rows={1}
        value={text}
        onChange={(event) => write(event.target.value.replace(/(?<!\s)\s*[\r\n]\s*/g, " "))}
        onBlur={leave}
        onKeyDown={(event) => {
          if (!isEnter(event)) return;
          event.preventDefault();
          if (enter) enter();
          else end.current!.focus({ preventScroll: true });
        }}
        {...rest}
      />
      {/* Whoever leaves with Enter goes on from here with Tab. */}
      <span ref={end} tabIndex={-1} className="absolute outline-none" />
    </div>
  );
}

/** Adds what was typed on Enter, or once its user goes on elsewhere. After Escape it waits in the field. */
export function AddField({
  label,
  placeholder,
  text,
  write,
  add,
  addWithPage,
  className,
}: TextProps & { placeholder: string; add: () => void; addWithPage: () => void }) {
  // What was found there is added once its user has been in the field, what waits is not.
  const typed = useRef<"before" | "now" | "to wait">("before");
  // Going back takes the field away, and so does closing the tab.
  useVanish((isPageGone) => {
    if (typed.current !== "now") return;
    if (isPageGone) addWithPage();
    else add();
  });
  return (
    <input
      aria-label={label}
      placeholder={placeholder}
      autoComplete="off"
      className={className}
      value={text}
      onChange={(event) => {
        typed.current = "now";
        write(event.target.value);
      }}
      onBlur={({ target }) => {
        // With another window in front, the field still has the page's focus.
        if (typed.current === "to wait" || document.activeElement === target) return;
        typed.current = "before";
        afterPress(add);
      }}
      onKeyDown={(event) => {
        if (event.key === "Escape") typed.current = "to wait";
        if (!isEnter(event)) return;
        event.preventDefault();
        add();
      }}
    />
  );
}

/** Shown with the pointer over its row, and always where there is none. */
export function Remove({
  label,
  onClick,
  className,
}: {
  label: string;
  onClick: () => void;
  className?: string;
}) {
  return (
    <IconButton
      label={label}
      className={cx(
        "-my-0.5 size-small opacity-0 focus-visible:opacity-100 group-hover:opacity-100 pointer-coarse:opacity-100",
        className,
      )}
      // The second of a double click hits what comes after the removed one.
      onClick={once(onClick)}
    >
      <Icon name="x" size={14} />
    </IconButton>
  );
}
