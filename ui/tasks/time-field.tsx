import {
  type KeyboardEvent,
  type RefObject,
  type SyntheticEvent,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { parseTime } from "../../server/domain/dates.ts";
import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { cx, IconButton } from "../shell/ui.tsx";
import { nearestTime, TIMES } from "./date-values.ts";

type TimeFieldProps = {
  /** HH:MM, or empty. */
  value: string;
  /** `final` says that the user chose the time, rather than left the field with it. */
  onChange: (time: string, final: boolean) => void;
  field: RefObject<HTMLInputElement | null>;
};

/** A time of day, typed or chosen from the half hours. */
export function TimeField({ value, onChange, field }: TimeFieldProps) {
  const t = useTranslation();
  const id = useId();
  const list = useRef<HTMLDivElement>(null);
  const [typed, setTyped] = useState<string | null>(null);
  const [open, setOpen] = useState(false);

  /** Empty once the field was emptied, null while nothing can be made of the text. */
  const time = typed === null ? value : typed.trim() && parseTime(typed);
  const nearest = nearestTime(time || value || "09:00");

  useLayoutEffect(() => {
    const option = list.current?.children[nearest] as HTMLElement | undefined;
    if (!open || !option) return;
    // Scrolling it into view would scroll the page too, and that closes what floats over it.
    list.current!.scrollTop = option.offsetTop - (list.current!.clientHeight - option.offsetHeight) / 2;
  }, [open, nearest]);

  function forget() {
    setTyped(null);
    setOpen(false);
  }

  function commit(chosen: string) {
    onChange(chosen, true);
    forget();
  }

  /** A new time takes the place of the old one, but not of what is half typed when the window gets the focus back. */
  function selectTime(event: SyntheticEvent<HTMLInputElement>) {
    if (typed !== null) return;
    event.currentTarget.select();
    // Letting go of the mouse would leave only the caret.
    event.preventDefault();
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) {
      setTyped(TIMES.at((nearest + step) % TIMES.length)!);
      setOpen(true);
    } else if (event.key === "Enter") {
      if (time !== null) commit(time);
    } else if (event.key === "Escape" && (open || typed !== null)) {
      forget();
    } else return;
    event.preventDefault();
  }

  return (
    <div className="relative w-27 flex-none">
      <Icon name="clock" size={14} className="pointer-events-none absolute top-[7px] left-2 text-mut" />
      <input
        ref={field}
        className={cx("field pl-7", value && typed === null && "pr-6")}
        role="combobox"
        aria-label={t("Time")}
        aria-expanded={open}
        aria-controls={open ? id : undefined}
        aria-activedescendant={open ? `${id}-${nearest}` : undefined}
        aria-invalid={time === null}
        placeholder={t("Add time")}
        autoComplete="off"
        spellCheck={false}
        value={typed ?? value}
        onChange={(event) => {
          setTyped(event.target.value);
          setOpen(true);
        }}
        onFocus={selectTime}
        onMouseUp={selectTime}
        onClick={() => setOpen(true)}
        onKeyDown={onKeyDown}
        onBlur={({ target }) => {
          // Only the window was left.
          if (document.activeElement === target) return;
          if (typed !== null && time !== null) onChange(time, false);
          forget();
        }}
      />
      {value && typed === null && (
        <IconButton
          label={t("Remove time")}
          className="absolute top-1 right-1 size-5"
          onClick={() => {
            onChange("", false);
            field.current?.focus();
          }}
        >
          <Icon name="x" size={12} />
        </IconButton>
      )}
      {open && (
        <div
          ref={list}
          id={id}
          role="listbox"
          aria-label={t("Times")}
          className="absolute bottom-8 left-0 max-h-44 w-full overflow-y-auto rounded-control border border-line2 bg-raised p-1 shadow-menu"
        >
          {TIMES.map((option, index) => (
            <button
              key={option}
              id={`${id}-${index}`}
              type="button"
              role="option"
              tabIndex={-1}
              aria-selected={index === nearest}
              className={cx("menu-item h-7 tabular-nums hover:bg-hover", index === nearest && "active")}
              // The focus stays in the field.
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => commit(option)}
            >
              {option}
            </button>
          ))}
        </div>
      )}
    </div>
  );
}
