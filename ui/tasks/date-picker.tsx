import {
  type ComponentProps,
  cloneElement,
  type FocusEvent,
  type KeyboardEvent,
  type ReactElement,
  type ReactNode,
  useCallback,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { flushSync } from "react-dom";
import { dateOnly, parseLocal, timeOf } from "../../server/domain/dates.ts";
import { useNow } from "../shell/clock.tsx";
import { useTranslation } from "../shell/language.tsx";
import { LAYER, placeDates, type Size, windowSize } from "../shell/layers.ts";
import { Button, cx, Floating } from "../shell/ui.tsx";
import { isHalfTyped, quickPicks, typedValue, withTimeOfDay } from "./date-values.ts";
import { MonthGrid } from "./month-grid.tsx";
import { useParser } from "./parser.ts";
import { TimeField } from "./time-field.tsx";

type DatePickerProps = {
  /** A day, a day with a time, or empty. */
  value: string;
  withTime: boolean;
  /** `final` says that the choice is complete: what floats around the picker should close. */
  onChange: (value: string, final: boolean) => void;
  onDone?: () => void;
  /** Further controls, beside the time. */
  children?: ReactNode;
};

/** Chooses a day, and a time where one is wanted: typed in words, or picked. */
export function DatePicker({ value, withTime, onChange, onDone, children }: DatePickerProps) {
  const t = useTranslation();
  const parser = useParser();
  const line = useRef<HTMLInputElement>(null);
  const timeField = useRef<HTMLInputElement>(null);
  const [typed, setTyped] = useState("");
  // A choice holds at once: its owner may take a while to save it and hand it back.
  const [chosen, setChosen] = useState<{ day?: string; time?: string }>({});
  const day = chosen.day ?? dateOnly(value);
  const time = withTime ? (chosen.time ?? timeOf(value) ?? "") : "";

  const text = typed.trim();
  const read = useMemo(() => (text && parser ? parser.parseWhen(text) : null), [text, parser]);
  const candidate = read && typedValue(read, day, time, withTime);
  const isWhole = read !== null && !isHalfTyped(text, read);

  useLayoutEffect(() => {
    // On a touch screen the focus would bring up the keyboard over the days.
    if (matchMedia("(pointer: fine)").matches) line.current?.focus({ preventScroll: true });
  }, []);

  function send(day: string, time: string, final: boolean) {
    setTyped("");
    setChosen({ day, time });
    onChange(withTimeOfDay(day, time), final);
  }

  function pick(day: string) {
    // What was typed is gone before the focus moves, which would have it count.
    flushSync(() => send(day, time, !withTime));
    timeField.current?.focus();
  }

  function onLineKey(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Enter") {
      if (candidate) onChange(candidate, true);
    } else if (event.key === "Escape" && typed) setTyped("");
    else return;
    event.preventDefault();
  }

  /**
   * What was typed counts once the user goes on to the time or elsewhere, but not when only the window changes. Safari
   * gives a pressed button no focus: the picker takes it then, and hasn't been left.
   */
  function onBlur({ currentTarget: picker, target, relatedTarget: next }: FocusEvent) {
    if (!candidate || document.activeElement === target) return;
    const isForTime = next !== null && next === timeField.current;
    if (isForTime || (isWhole && !picker.contains(next))) {
      send(dateOnly(candidate), timeOf(candidate) ?? "", false);
    }
  }

  const today = dateOnly(useNow());
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it hears that its fields are left
    <div className="p-1" tabIndex={-1} onBlur={onBlur}>
      <input
        ref={line}
        className="field"
        aria-label={t("Type a date")}
        placeholder={withTime ? t("Type a date: fri 10:00") : t("Type a date: next fri")}
        autoComplete="off"
        spellCheck={false}
        value={typed}
        onChange={(event) => setTyped(event.target.value)}
        onKeyDown={onLineKey}
      />
      <div className="my-1.5 h-14.5">
        {!text && (
          <div className="grid grid-cols-2 gap-0.5">
            {quickPicks(today).map((quick) => (
              <button
                key={quick.label}
                type="button"
                className={cx("menu-item h-7 gap-1 px-2", quick.day === day && "chosen")}
                title={t.date(parseLocal(quick.day), "EEEE d MMMM")}
                onClick={() => pick(quick.day)}
              >
                <span className="min-w-0 flex-1 truncate">{t(quick.label)}</span>
                <span className="hint">{t.date(parseLocal(quick.day), quick.hint)}</span>
              </button>
            ))}
          </div>
        )}
        {candidate && (
          <button
            type="button"
            className={cx("menu-item", isWhole ? "active" : "text-mut")}
            onClick={() => onChange(candidate, true)}
          >
            <span className="min-w-0 flex-1 truncate">
              {t.date(parseLocal(candidate), timeOf(candidate) ? "EEEE d MMMM, HH:mm" : "EEEE d MMMM")}
            </span>
            <span className="hint">Enter</span>
          </button>
        )}
        {text && parser && !candidate && (
          <p className="px-2.5 py-1.5 text-control text-mut">{t("No date in that")}</p>
        )}
      </div>
      <hr className="-mx-2 mb-1.5 border-line2" />
      <MonthGrid chosen={day} onPick={pick} />
      {(withTime || children) && (
        <div className="mt-2 flex items-center gap-1">
          {withTime && (
            <TimeField
              field={timeField}
              value={time}
              onChange={(time, final) => {
                if (day || time) send(day || today, time, final && day !== "");
              }}
            />
          )}
          {children}
          {withTime && onDone && (
            <Button
              size="sm"
              className={cx(!children && "ml-auto")}
              onClick={() => (candidate ? onChange(candidate, true) : onDone())}
            >
              {t("Done")}
            </Button>
          )}
        </div>
      )}
    </div>
  );
}

type DateFieldProps = {
  value: string | null;
  /** Called with every choice on the way to the last one, which is final, and with null to clear the date. */
  onChange: (value: string | null, final: boolean) => void;
  /** The button that opens and closes it. */
  trigger: ReactElement<ComponentProps<"button">>;
  withTime?: boolean;
  /** Whether there may be no date. */
  clearable?: boolean;
  align?: "left" | "right";
};

/** A button that says a date in its owner's words, and opens the picker to change it. */
export function DateField({
  value,
  onChange,
  trigger,
  withTime = true,
  clearable = true,
  align = "left",
}: DateFieldProps) {
  const t = useTranslation();
  const button = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(false);
  const close = () => setOpen(false);
  const place = useCallback(
    (content: Size) => placeDates(button.current!.getBoundingClientRect(), content, windowSize(), align),
    [align],
  );
  return (
    <>
      {cloneElement(trigger, {
        ref: button,
        "aria-haspopup": "dialog",
        "aria-expanded": open,
        onClick: () => setOpen(!open),
      })}
      {open && (
        <Floating
          layer={LAYER.menu}
          role="dialog"
          aria-label={t("Pick a date")}
          width={272}
          place={place}
          trigger={button}
          onClose={close}
          data-popup
          data-picker-popup
        >
          <DatePicker
            value={value ?? ""}
            withTime={withTime}
            onChange={(next, final) => {
              onChange(next, final);
              if (final) close();
            }}
            onDone={close}
          >
            {clearable && value && (
              <Button
                size="sm"
                variant="ghost"
                className="ml-auto"
                onClick={() => {
                  onChange(null, true);
                  close();
                }}
              >
                {t("Clear")}
              </Button>
            )}
          </DatePicker>
        </Floating>
      )}
    </>
  );
}
