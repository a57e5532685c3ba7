import { type KeyboardEvent, useLayoutEffect, useRef, useState } from "react";
import { editsBetween } from "../../server/domain/text-changes.ts";
import { Icon } from "./icons.tsx";
import { once } from "./presses.ts";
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
  const field = useRef<HTMLTextAreaElement>(null);
  const [first] = useState(text);
  // React would put the cursor behind a text that has changed elsewhere: it stays at its words.
  useLayoutEffect(() => {
    const edits = editsBetween(field.current!.value, text).reverse();
    for (const { from, to, insert } of edits) field.current!.setRangeText(insert, from, to, "preserve");
    // Only so does React learn of it: it would ignore typing that leads back to the text that it saw last.
    if (edits.length > 0) field.current!.value = text;
  }, [text]);
  return (
    <div className={cx("growing-text", className)} data-text={text}>
      <textarea
        ref={field}
        aria-label={label}
        rows={1}
        defaultValue={first}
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

/** Adds what was typed on Enter, or when the field goes. After Escape it waits for the next one. */
export function AddField({
  label,
  placeholder,
  text,
  write,
  add,
  wait,
  className,
}: TextProps & { placeholder: string; add: () => void; wait: () => void }) {
  return (
    <input
      aria-label={label}
      placeholder={placeholder}
      autoComplete="off"
      className={className}
      data-adds
      value={text}
      onChange={(event) => write(event.target.value)}
      onKeyDown={(event) => {
        if (event.key === "Escape") wait();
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
