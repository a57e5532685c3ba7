import { type ReactNode, useLayoutEffect, useRef } from "react";
import { fmtShort } from "../../../server/domain/date-words.ts";
import { addDaysStr, parseLocal } from "../../../server/domain/dates.ts";
import { dayPos } from "../../../server/domain/day-axis.ts";
import type { Area } from "../../../server/domain/types.ts";
import { useTranslation } from "../../shell/language.tsx";
import { cx } from "../../shell/ui.tsx";
import type { ProjectsProps } from "./chart.tsx";
import { barOf, monthLabelRoom, monthTicks, type Share, scaleOf, todayLabelAt } from "./list-layout.ts";
import {
  AgentBadge,
  ProjectBar,
  ProjectLink,
  ProjectMark,
  rowGround,
  TargetMark,
  TodayLabel,
} from "./parts.tsx";
import { noteOf, type Placement, progressOf, showsTarget } from "./placement.ts";

/** An axis, and beside it the target dates. */
const COLUMNS = "grid grid-cols-[minmax(0,1fr)_44px] gap-x-2 px-inset";

/** On narrow screens: each project with a track of its own, and under the selected one what it is made of. */
export function ProjectList({ children, ...props }: ProjectsProps & { children: ReactNode }) {
  const { placements, areas, from, days, now, selectedId } = props;
  const t = useTranslation();
  const list = useRef<HTMLDivElement>(null);
  const selected = useRef<HTMLDivElement>(null);
  const at = scaleOf(days);
  const today = dayPos(from, now);
  const shownToday = today >= 0 && today <= days ? today : null;
  const ticks = monthTicks(from, days);

  // biome-ignore lint/correctness/useExhaustiveDependencies: only another project scrolls
  useLayoutEffect(() => {
    list.current!.scrollTop = selected.current!.offsetTop - 32;
  }, [selectedId]);

  return (
    <div ref={list} className="relative min-h-0 flex-1 overflow-y-auto md:hidden">
      <div
        className={cx(COLUMNS, "sticky top-0 z-2 h-8 border-line border-b bg-panel text-caption text-mut2")}
      >
        <span className="relative">
          {ticks.map((month) => {
            const room = monthLabelRoom(at, month, shownToday);
            if (!room) return null;
            return (
              <span key={month} className={cx("absolute top-2", room.right && "whole")} style={room}>
                {t.date(parseLocal(addDaysStr(from, month)), "MMM")}
              </span>
            );
          })}
          {shownToday !== null && <TodayLabel now={now} left={todayLabelAt(at, shownToday)} />}
        </span>
      </div>
      {placements.map((placement) => {
        const isSelected = placement.project.id === selectedId;
        return (
          <div key={placement.project.id} ref={isSelected ? selected : undefined}>
            <ProjectRow
              placement={placement}
              selected={isSelected}
              today={shownToday}
              {...{ areas, days, at, ticks }}
            />
            {isSelected && children}
          </div>
        );
      })}
    </div>
  );
}

type RowProps = {
  placement: Placement;
  areas: Area[];
  days: number;
  at: Share;
  ticks: readonly number[];
  today: number | null;
  selected: boolean;
};

function ProjectRow({ placement, areas, days, at, ticks, today, selected }: RowProps) {
  const t = useTranslation();
  const { project, span, color, waiting, after } = placement;
  const note = noteOf(placement, days, t);
  const progress = progressOf(placement, t);
  return (
    <ProjectLink
      projectId={project.id}
      aria-current={selected || undefined}
      className={cx(
        COLUMNS,
        "gap-y-1.5 border-line border-b py-2.5 text-caption focus-visible:-outline-offset-2",
        rowGround(selected),
      )}
    >
      <span className="col-span-2 flex items-center gap-2">
        <ProjectMark project={project} areas={areas} />
        <span className={cx("truncate text-body", selected && "text-fg")}>{project.name}</span>
        <AgentBadge agent={project.agent} />
        <span className="ml-auto max-w-[55%] flex-none truncate text-mut">
          {after && !waiting ? t("{0}, after {1}", [progress, after.name]) : progress}
        </span>
      </span>
      <span className="relative h-4">
        {ticks
          .filter((month) => month > 0)
          .map((month) => (
            <span key={month} className="absolute inset-y-0 w-px bg-line2" style={{ left: at(month) }} />
          ))}
        {today !== null && (
          <span className="absolute -inset-y-1 w-px bg-accent" style={{ left: at(today) }} />
        )}
        {note ? (
          <span className={cx("absolute bg-(--row) text-dim", note.side === "left" ? "left-0" : "right-0")}>
            {note.text}
          </span>
        ) : (
          <ProjectBar placement={placement} className="top-0.5 h-3 rounded-mark" style={barOf(span!, days)} />
        )}
        {showsTarget(placement, days) && (
          <TargetMark
            project={project}
            color={color}
            size={10}
            className="top-0.75"
            style={{ left: `calc(${at(span!.end)} - 5px)` }}
          />
        )}
      </span>
      <span className="text-right text-mut">
        {project.targetDate && fmtShort(project.targetDate, t.language)}
      </span>
    </ProjectLink>
  );
}
