import Link from "next/link";
import { useRef } from "react";
import { fmtDay } from "../../../server/domain/date-words.ts";
import { parseLocal } from "../../../server/domain/dates.ts";
import { Icon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { useLayer } from "../../shell/layers.ts";
import { cx, IconButton } from "../../shell/ui.tsx";
import { openAdd } from "../../tasks/open.ts";
import { AddButton, useAddOnClick } from "../add-on-day.tsx";
import { Chip, type ChipContext } from "./chip.tsx";
import { type MonthChip, shownChips } from "./chips.ts";
import { DUE_FLAG } from "./use-month-drag.ts";

type DayProps = {
  day: string;
  /** As YYYY-MM. */
  month: string;
  chips: readonly MonthChip[];
  /** How many chips fit under each other. */
  fitting: number;
  expanded: boolean;
  onExpand: (day: string | null) => void;
  /** Where all of the day unfolds: up or down, over so many days that way and so many to the right. */
  room: { up: boolean; rows: number; columns: number };
  ctx: ChipContext;
};

export function DayCell(props: DayProps) {
  const t = useTranslation();
  const addOnClick = useAddOnClick();
  const { day, month, chips, fitting, expanded, onExpand, ctx } = props;
  const { dragged, landing, day: dropsOn } = ctx.drag;
  const over = landing !== null && landing !== "list" && landing.day === day ? landing : null;
  const shown = shownChips(chips.length, fitting);
  const name = t.date(parseLocal(day), "EEEE d MMMM");
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for forms
    <div
      role="group"
      aria-label={name}
      className={cx(
        "group/day @container/day relative flex min-h-0 min-w-0 flex-col gap-0.75 border-line border-t border-l px-1 py-1 max-sm:px-px",
        over ? "drop-into" : day === ctx.today ? "bg-hover" : !day.startsWith(month) && "bg-shade",
        expanded && "z-3",
      )}
      {...addOnClick(() => ({ plannedDate: day }))}
      {...dropsOn(day)}
    >
      <div className="flex h-6 flex-none items-center justify-between">
        <DayNumber {...props} />
        {!dragged && (
          <AddButton
            label={fmtDay(day, t.language)}
            onAdd={() => openAdd({ plannedDate: day })}
            className="max-md:hidden"
          />
        )}
        {over && dragged && dragged.kind !== "due" && (
          <span
            {...DUE_FLAG}
            title={t("Drop here to make it the due date")}
            className={cx(
              "flex h-5 min-w-0 items-center gap-1 rounded-mark border bg-raised px-1.5 text-tiny",
              over.toDue ? "border-accent-line text-accent" : "border-line2",
            )}
          >
            <Icon name="flag" size={10} strokeWidth={2} />
            <span className="truncate @max-[72px]/day:hidden">{t("Due")}</span>
          </span>
        )}
      </div>
      {chips.slice(0, shown).map((chip) => (
        <Chip key={keyOf(chip)} chip={chip} ctx={ctx} />
      ))}
      {shown < chips.length && (
        <button
          type="button"
          aria-expanded={expanded}
          className="h-5.5 flex-none truncate rounded-mark px-1.25 text-code text-mut hover:bg-hover hover:text-fg2"
          onClick={() => onExpand(day)}
        >
          {`+${chips.length - shown} `}
          <span className="@max-[56px]/day:sr-only">{t("more")}</span>
        </button>
      )}
      {expanded && <WholeDay name={name} {...props} />}
    </div>
  );
}

function DayNumber({ day, month, ctx: { today } }: DayProps) {
  const t = useTranslation();
  return (
    <Link
      prefetch={false}
      href={`/calendar/week?w=${day}`}
      title={t("Open this week")}
      className={cx(
        "h-5 flex-none rounded-full px-1 text-caption leading-5 hover:underline",
        day === today
          ? "min-w-5 bg-accent text-center font-medium text-on-accent"
          : !day.startsWith(month)
            ? "text-dim"
            : day < today
              ? "text-mut"
              : "text-fg2",
      )}
    >
      {t.date(parseLocal(day), day.endsWith("-01") ? "d MMM" : "d")}
    </Link>
  );
}

/** All of a day's chips, over the days around it. */
function WholeDay({ name, day, chips, onExpand, room, ctx }: DayProps & { name: string }) {
  const t = useTranslation();
  const panel = useRef<HTMLDivElement>(null);
  const width = "max(100% + 2px, 240px)";
  const close = () => onExpand(null);
  useLayer({ panel }, (cause) => {
    if (cause === "press" || cause === "escape") close();
  });
  return (
    <div
      ref={panel}
      role="dialog"
      aria-label={name}
      className={cx(
        "@container/day absolute grid grid-cols-1 content-start gap-0.75 overflow-y-auto rounded-card border border-line2 bg-raised p-1.5 shadow-menu",
        room.up ? "-bottom-px" : "-top-px",
        // A day under it may be where the chip is to go.
        ctx.drag.dragged && "pointer-events-none opacity-30",
      )}
      style={{
        width,
        left: `min(-1px, ${room.columns * 100}% - ${width})`,
        maxHeight: `min(320px, ${room.rows * 100}%)`,
      }}
    >
      <header className="flex h-6 items-center gap-1 pl-1">
        <span className="flex-1 font-medium text-control text-fg">
          {t.date(parseLocal(day), "EEE d MMM")}
        </span>
        <AddButton
          shown
          label={fmtDay(day, t.language)}
          onAdd={() => {
            close();
            openAdd({ plannedDate: day });
          }}
        />
        <IconButton label={t("Close")} className="size-5" onClick={close}>
          <Icon name="x" size={12} />
        </IconButton>
      </header>
      {chips.map((chip) => (
        <Chip key={keyOf(chip)} chip={chip} ctx={ctx} />
      ))}
    </div>
  );
}

function keyOf(chip: MonthChip): string {
  if (chip.kind === "target") return chip.project.id;
  if (chip.kind === "event") return `${chip.activity.eventId} ${chip.activity.start}`;
  return `${chip.kind} ${chip.task.id}`;
}
