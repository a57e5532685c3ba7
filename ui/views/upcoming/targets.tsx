import Link from "next/link";
import type { ReactNode } from "react";
import { parseLocal } from "../../../server/domain/dates.ts";
import { projectColor } from "../../../server/domain/palette.ts";
import type { ProjectTarget } from "../../../server/domain/project-targets.ts";
import type { Area } from "../../../server/domain/types.ts";
import { Diamond } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { Dot } from "../../shell/ui.tsx";
import { areaColor, tint } from "../task-look.ts";
import { monthMarks, placeOnTrack, relativeDay } from "./track.ts";

export const TARGET_HEIGHT = 46;

const HEALTH = {
  ok: { label: "On track", tone: "text-mut" },
  risk: { label: "At risk", tone: "text-fg2" },
  behind: { label: "Behind", tone: "text-danger" },
};

type ColumnsProps = {
  mark?: ReactNode;
  name?: ReactNode;
  area?: ReactNode;
  progress?: ReactNode;
  track?: ReactNode;
  date?: ReactNode;
  health?: ReactNode;
};

/** What a row and the head over all rows share, so that months stand over the tracks. */
function Columns({ mark, name, area, progress, track, date, health }: ColumnsProps) {
  return (
    <>
      <span className="w-3 flex-none">{mark}</span>
      <span className="min-w-0 flex-1 truncate text-fg2">{name}</span>
      <span className="fact hidden w-28 flex-none @min-[48rem]/view:flex">{area}</span>
      <span className="flex w-15.5 flex-none items-center gap-2 text-caption text-mut @max-xs/view:hidden @md/view:w-38">
        {progress}
      </span>
      <span className="relative hidden h-full flex-[1.4] @min-[72rem]/view:block" aria-hidden="true">
        {track}
      </span>
      <span className="w-18 flex-none whitespace-nowrap text-caption text-mut @xl/view:w-35">{date}</span>
      <span className="w-15 flex-none text-right text-caption @max-xs/view:hidden">{health}</span>
    </>
  );
}

/** A project's target date, how far the project is and whether it will be done by then. */
export function TargetRow({ target, areas }: { target: ProjectTarget; areas: Area[] }) {
  const t = useTranslation();
  const { id, name, areaId, done, total, daysLeft, targetDate, health } = target;
  const color = projectColor(target, areas);
  const area = areas.find((one) => one.id === areaId);
  const place = `${placeOnTrack(daysLeft)}%`;
  return (
    <Link
      href={`/project/${id}`}
      prefetch={false}
      className="flex items-center gap-3 border-line border-b px-inset hover:bg-hover focus-visible:-outline-offset-2"
      style={{ height: TARGET_HEIGHT }}
    >
      <Columns
        mark={<Diamond color={color} size={12} />}
        name={name}
        area={
          area && (
            <>
              <Dot color={areaColor(areas, areaId)} size={6} />
              <span className="truncate">{area.name}</span>
            </>
          )
        }
        progress={
          <>
            <span className="gauge w-[90px] @max-md/view:hidden">
              <span style={{ width: `${(100 * done) / (total || 1)}%`, background: color }} />
            </span>
            <span className="whitespace-nowrap">{total > 0 ? `${done}/${total}` : t("No tasks")}</span>
          </>
        }
        track={
          <>
            <span className="absolute inset-x-0 top-1/2 h-px bg-line2" />
            <span
              className="absolute top-1/2 left-0 h-0.5 -translate-y-1/2"
              style={{ width: place, background: tint(color, 35) }}
            />
            <span className="absolute top-1/2 left-0 h-3 w-0.5 -translate-y-1/2 bg-accent" />
            <span className="absolute top-1/2 -translate-1/2" style={{ left: place }}>
              <Diamond color={color} size={12} />
            </span>
          </>
        }
        date={
          <>
            {t.date(parseLocal(targetDate), "EEE d MMM")}
            <span className="@max-xl/view:hidden"> · </span>
            <span className="@max-xl/view:block @max-md/view:hidden">{relativeDay(daysLeft, t)}</span>
          </>
        }
        health={<span className={HEALTH[health].tone}>{t(HEALTH[health].label)}</span>}
      />
    </Link>
  );
}

/** The names of the months over the tracks. */
export function TargetMonths({ today }: { today: string }) {
  const t = useTranslation();
  const marks = monthMarks(today).map(({ day, left }) => (
    <span
      key={day}
      className="absolute top-1/2 -translate-1/2 text-mut2 text-tiny"
      style={{ left: `${left}%` }}
    >
      {t.date(parseLocal(day), "MMM")}
    </span>
  ));
  return (
    <span className="pointer-events-none absolute inset-0 hidden items-center gap-3 px-inset @min-[72rem]/view:flex">
      <Columns track={marks} />
    </span>
  );
}

/** A project whose target is that day, among the day's tasks. */
export function DayTarget({ target, areas }: { target: ProjectTarget; areas: Area[] }) {
  const t = useTranslation();
  const { id, name, done, total } = target;
  return (
    <Link href={`/project/${id}`} prefetch={false} className="task-row gap-3 focus-visible:-outline-offset-2">
      <Diamond color={projectColor(target, areas)} size={12} />
      <span className="min-w-0 flex-1 truncate">
        {name} <span className="text-mut">{t("target date")}</span>
      </span>
      <span className="pr-1.75 text-caption text-mut">{t("{0} of {1} tasks done", [done, total])}</span>
    </Link>
  );
}
