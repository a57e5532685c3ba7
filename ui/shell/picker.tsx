"use client";

import {
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useCallback,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { withListChanges } from "../../server/domain/text-changes.ts";
import { Icon } from "./icons.tsx";
import { useTranslation } from "./language.tsx";
import { LAYER, placePicker, type Size, windowSize } from "./layers.ts";
import { Button, cx, Floating } from "./ui.tsx";

export type PickerOption = { value: string; label: string; detail?: string };

type PickerProps = {
  /** The accessible name of the field and its list. */
  label: string;
  values: string[];
  options: readonly PickerOption[];
  onChange: (values: string[]) => void;
  /** Hears when the list opens and closes. */
  onToggle?: (open: boolean) => void;
  multiple?: boolean;
  /** Hands the values over when the list closes, not at every choice. */
  deferred?: boolean;
  /** Makes a value of the user's own from what was typed, or nothing. */
  custom?: (typed: string) => string | null | undefined;
  max?: number;
  placeholder?: string;
  className?: string;
  /** Replaces the look of the field, `content` what it shows. */
  trigger?: string;
  content?: ReactNode;
  title?: string;
};

const same = (one: readonly string[], other: readonly string[]) => one.join("\n") === other.join("\n");

/** A field that opens a searchable list to choose one value from, or several. */
export function Picker(props: PickerProps) {
  const { label, options, multiple, deferred, max = Infinity, trigger, content } = props;
  const t = useTranslation();
  const list = useId();
  const field = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(false);
  /** The choice so far, while a deferred list is open. */
  const [draft, setDraft] = useState(props.values);
  /** What it began with: somebody else may choose meanwhile. */
  const [before, setBefore] = useState(props.values);
  const values = open && deferred ? draft : props.values;

  function toggle(open: boolean) {
    setOpen(open);
    props.onToggle?.(open);
  }

  function close(returnFocus = false) {
    if (deferred) {
      const chosen = withListChanges(draft, before, props.values);
      if (!same(chosen, props.values)) props.onChange(chosen);
    }
    toggle(false);
    if (returnFocus) field.current?.focus();
  }

  function choose(value: string) {
    if (!multiple) {
      props.onChange([value]);
      close(true);
      return;
    }
    const chosen = values.includes(value);
    if (!chosen && values.length >= max) return;
    const next = chosen ? values.filter((other) => other !== value) : [...values, value];
    if (deferred) setDraft(next);
    else props.onChange(next);
  }

  const labelOf = (value: string) => options.find((option) => option.value === value)?.label;
  const labels = values.map((value) => labelOf(value) ?? value);
  // The user's own values can be taken back before they are handed over.
  const own = props.custom ? values.filter((value) => !labelOf(value)) : [];
  return (
    <>
      <button
        ref={field}
        type="button"
        className={trigger ?? cx("field flex items-center gap-2", props.className)}
        title={props.title}
        aria-label={label}
        aria-description={labels.join(", ") || undefined}
        aria-haspopup="listbox"
        aria-expanded={open}
        aria-controls={open ? list : undefined}
        onClick={() => {
          if (open) return close();
          setDraft(props.values);
          setBefore(props.values);
          toggle(true);
        }}
      >
        {content ?? (
          <>
            <span className={cx("min-w-0 flex-1 truncate", !labels.length && "text-dim")}>
              {labels.join(", ") || (props.placeholder ?? t("Choose…"))}
            </span>
            {multiple && values.length > 0 && <span className="hint">{values.length}</span>}
            <Icon name="chevronDown" size={12} className="text-mut" />
          </>
        )}
      </button>
      {open && (
        <Choices
          {...props}
          options={[...options, ...own.map((value) => ({ value, label: value }))]}
          list={list}
          field={field}
          values={values}
          max={max}
          choose={choose}
          close={close}
        />
      )}
    </>
  );
}

/** What the list offers for a search, with the user's own value last. */
function offered(
  options: readonly PickerOption[],
  typed: string,
  custom: PickerProps["custom"],
  customDetail: string,
): PickerOption[] {
  const sought = typed.toLowerCase();
  const found = options.filter(({ label, detail = "" }) =>
    `${label} ${detail}`.toLowerCase().includes(sought),
  );
  const own = custom?.(typed.trim());
  if (!own) return found;
  // Who types its value finds it as well.
  const known = options.find(
    ({ value, label }) => value === own || label.toLowerCase() === own.toLowerCase(),
  );
  if (known) return found.includes(known) ? found : [known, ...found];
  return [...found, { value: own, label: own, detail: customDetail }];
}

function Choices({
  label,
  options,
  values,
  multiple,
  custom,
  max,
  list,
  field,
  choose,
  close,
}: PickerProps & {
  max: number;
  list: string;
  field: RefObject<HTMLButtonElement | null>;
  choose: (value: string) => void;
  close: (returnFocus?: boolean) => void;
}) {
  const t = useTranslation();
  const search = useRef<HTMLInputElement>(null);
  const [typed, setTyped] = useState("");
  const [pointed, setPointed] = useState(0);
  const entries = offered(options, typed, custom, t("Add custom value"));
  const active = Math.min(pointed, entries.length - 1);
  const full = values.length >= max;

  const place = useCallback(
    (content: Size) => placePicker(field.current!.getBoundingClientRect(), content, windowSize()),
    [field],
  );
  useLayoutEffect(() => search.current?.focus(), []);
  useLayoutEffect(() => {
    document.getElementById(`${list}-${active}`)?.scrollIntoView({ block: "nearest" });
  }, [list, active]);

  function onKeyDown(event: KeyboardEvent) {
    event.stopPropagation();
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Escape" || event.key === "Tab") close(true);
    else if (event.key === "ArrowDown") setPointed(Math.min(active + 1, entries.length - 1));
    else if (event.key === "ArrowUp") setPointed(Math.max(active - 1, 0));
    else if (event.key === "Enter" && event.target === search.current) {
      if (entries[active]) choose(entries[active].value);
    } else return;
    event.preventDefault();
  }

  return (
    <Floating
      layer={LAYER.picker}
      width={300}
      place={place}
      trigger={field}
      onClose={() => close()}
      onKeyDown={onKeyDown}
      data-picker-popup
      className="flex flex-col overflow-hidden p-0"
    >
      <div className="border-line2 border-b p-1.5">
        <input
          ref={search}
          className="field border-transparent"
          role="combobox"
          aria-label={t("Search {0}", [label.toLowerCase()])}
          aria-expanded
          aria-controls={list}
          aria-activedescendant={entries.length ? `${list}-${active}` : undefined}
          placeholder={custom ? t("Search or enter a value…") : t("Search…")}
          autoComplete="off"
          spellCheck={false}
          value={typed}
          onChange={(event) => {
            setTyped(event.target.value);
            setPointed(0);
          }}
        />
      </div>
      <div
        id={list}
        role="listbox"
        aria-label={label}
        aria-multiselectable={multiple}
        // High enough for what will be typed, however little there is to choose from.
        className="min-h-14 flex-1 overflow-y-auto p-1"
      >
        {entries.map((entry, index) => {
          const chosen = values.includes(entry.value);
          const locked = multiple && full && !chosen;
          return (
            <button
              key={entry.value}
              id={`${list}-${index}`}
              type="button"
              role="option"
              tabIndex={-1}
              aria-selected={chosen}
              aria-disabled={locked || undefined}
              className={cx(
                "menu-item h-auto min-h-item py-1.5",
                index === active && "active",
                locked && "opacity-50",
              )}
              // The focus stays in the search field.
              onMouseDown={(event) => event.preventDefault()}
              onPointerMove={() => setPointed(index)}
              onClick={() => choose(entry.value)}
            >
              <span
                className={cx(
                  "grid size-3.5 flex-none place-items-center rounded-mark border",
                  chosen ? "border-transparent bg-accent-strong text-white" : "border-ctl",
                )}
              >
                {chosen && <Icon name="check" size={11} strokeWidth={3} />}
              </span>
              <span className="min-w-0 flex-1">
                <span className="block truncate">{entry.label}</span>
                {entry.detail && (
                  <span className="block truncate text-caption text-mut2">{entry.detail}</span>
                )}
              </span>
            </button>
          );
        })}
        {entries.length === 0 && <p className="px-2.5 py-1.5 text-control text-mut">{t("No matches")}</p>}
      </div>
      {multiple && (
        <div className="flex items-center border-line2 border-t py-1.5 pr-1.5 pl-3 text-caption text-mut">
          <span className="flex-1">
            {t("{0} selected", [values.length])}
            {max < Infinity && ` · ${t("Up to {0}", [max])}`}
          </span>
          <Button size="sm" onClick={() => close(true)}>
            {t("Done")}
          </Button>
        </div>
      )}
    </Floating>
  );
}
