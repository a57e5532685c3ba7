import type { ComponentProps, ReactNode } from "react";
import { parseLocal, timeOf } from "../../server/domain/dates.ts";
import type { Translator } from "../../server/domain/translate.ts";
import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { cx, Menu } from "../shell/ui.tsx";

/* The values of a task or an activity that is being written. */

type ChipProps = ComponentProps<"button"> & {
  icon: ReactNode;
  /** The typed line decided it. */
  typed?: boolean;
  unset?: boolean;
  /** Stands after the value and keeps its room. */
  aside?: ReactNode;
};

/** A value, as a button that opens its choices. */
export function Chip({ icon, typed, unset, aside, children, ...rest }: ChipProps) {
  return (
    <button type="button" className={cx("chip", typed && "typed", unset && "unset")} {...rest}>
      {icon}
      <span className="truncate">{children}</span>
      {aside}
    </button>
  );
}

export const dayAndTime = (date: string, t: Translator) =>
  t.date(parseLocal(date), timeOf(date) ? "EEE d MMM, HH:mm" : "EEE d MMM");

const LENGTHS = [15, 30, 45, 60, 90, 120, 180];

type LengthMenuProps = { minutes: number; typed?: boolean; onChoose: (minutes: number) => void };

/** How long an activity lasts. */
export function LengthMenu({ minutes, typed, onChoose }: LengthMenuProps) {
  const lengths = [...new Set([...LENGTHS, minutes])].sort((one, other) => one - other);
  return (
    <Menu
      trigger={
        <Chip icon={<Icon name="clock" size={14} />} typed={typed}>
          {`${minutes} min`}
        </Chip>
      }
      items={lengths.map((offered) => ({ value: String(offered), label: `${offered} min` }))}
      onSelect={(offered) => onChoose(Number(offered))}
    />
  );
}

export function WeeklyToggle({ on, onChange }: { on: boolean; onChange: (on: boolean) => void }) {
  const t = useTranslation();
  return (
    <Chip
      icon={<Icon name="repeat" size={14} />}
      typed={on}
      unset={!on}
      aria-pressed={on}
      onClick={() => onChange(!on)}
    >
      {on ? t("Every week") : t("Does not repeat")}
    </Chip>
  );
}

/** What all of it comes to, in words. Its room is kept while there are none, so that nothing moves under the hand. */
export function Summary({ children }: { children: string }) {
  return (
    <p className="flex min-h-8.5 gap-2 px-4 text-control text-mut max-sm:pb-3.5">
      {children && (
        <>
          <Icon name="check" size={14} className="mt-[3px] text-accent" />
          <span className="min-w-0 sm:truncate">{children}</span>
        </>
      )}
    </p>
  );
}
