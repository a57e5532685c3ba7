import { memo, useLayoutEffect, useMemo } from "react";
import { addDaysStr, parseLocal } from "../../../server/domain/dates.ts";
import { dayPos, monthStarts } from "../../../server/domain/day-axis.ts";
import type { Area } from "../../../server/domain/types.ts";
import { useTranslation } from "../../shell/language.tsx";
import { cx } from "../../shell/ui.tsx";
import { tint } from "../task-look.ts";
import { useWidth } from "../use-width.ts";
import {
  arrowsBetween,
  barOf,
  HEAD_HEIGHT,
  monthLabels,
  NAMES_WIDTH,
  ROW_HEIGHT,
  type Scale,
  scaleOf,
  todayLabelAt,
  wordsPlace,
} from "./chart-layout.ts";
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

export type ProjectsProps = {
  placements: readonly Placement[];
  areas: Area[];
  from: string;
  days: number;
  now: string;
  selectedId: string;
};

/** On wide screens: all projects under one axis, with arrows to what starts after them. */
export const ProjectChart = memo(function ProjectChart(props: ProjectsProps) {
  const { placements, areas, from, days, now, selectedId } = props;
  const t = useTranslation();
  const [box, boxWidth] = useWidth(1170);
  const x = useMemo(() => scaleOf(boxWidth, days), [boxWidth, days]);
  const today = dayPos(from, now);
  const isTodayShown = today >= 0 && today <= days;
  const todayAt = isTodayShown ? todayLabelAt(x, today, days) : null;
  const months = monthStarts(from, days);

  const selectedRow = placements.findIndex(({ project }) => project.id === selectedId);
  useLayoutEffect(() => {
    const element = box.current!;
    const top = selectedRow * ROW_HEIGHT;
    const least = top + ROW_HEIGHT + HEAD_HEIGHT - element.clientHeight;
    element.scrollTop = Math.max(least, Math.min(element.scrollTop, top));
  }, [box, selectedRow]);

  return (
    <div
      ref={box}
      className="isolate max-h-[44dvh] flex-none overflow-auto border-line border-b max-md:hidden"
    >
      <div style={{ width: NAMES_WIDTH + x(days) }}>
        <div
          className="sticky top-0 z-4 flex overflow-x-clip border-line border-b bg-panel text-caption text-mut2"
          style={{ height: HEAD_HEIGHT }}
        >
          <span className={cx(NAMES, "z-1 bg-panel")}>{t("Projects")}</span>
          <span className="relative flex-1">
            {monthLabels(x, from, days, todayAt).map(({ day, left }) => (
              <span key={day} className="whole absolute top-2 right-0" style={{ left }}>
                {t.date(parseLocal(addDaysStr(from, day)), "MMMM")}
              </span>
            ))}
            {todayAt !== null && <TodayLabel now={now} left={todayAt} />}
          </span>
        </div>
        <div className="relative">
          {placements.map((placement) => (
            <ProjectRow
              key={placement.project.id}
              placement={placement}
              selected={placement.project.id === selectedId}
              {...{ areas, days, x }}
            />
          ))}
          {/* Over the rows, but under their bars and words. */}
          <svg
            aria-hidden="true"
            className="pointer-events-none absolute inset-y-0 z-1 h-full fill-none"
            style={{ left: NAMES_WIDTH, width: x(days) }}
          >
            {Array.from({ length: days - 1 }, (_, index) => index + 1)
              .filter((day) => day % 7 === 0 || months.includes(day))
              .map((day) => (
                <path
                  key={day}
                  d={`M${x(day) + 0.5} 0v${placements.length * ROW_HEIGHT}`}
                  className={months.includes(day) ? "stroke-ctl" : "stroke-line"}
                />
              ))}
            {isTodayShown && <rect x={x(today)} width="1" height="100%" fill={tint("var(--accent)", 70)} />}
            {arrowsBetween(placements, x).map(({ id, line, head }) => (
              <g key={id}>
                <path d={line} strokeWidth="1.4" strokeLinejoin="round" className="stroke-mut" />
                <path d={head} className="fill-mut" />
              </g>
            ))}
          </svg>
        </div>
      </div>
    </div>
  );
});

/** The projects' names stay while the axis scrolls sideways. */
const NAMES = "sticky left-0 flex w-55 flex-none items-center gap-2 pr-3 pl-inset";

type RowProps = { placement: Placement; areas: Area[]; days: number; x: Scale; selected: boolean };

function ProjectRow({ placement, areas, days, x, selected }: RowProps) {
  const t = useTranslation();
  const { project, span, color } = placement;
  const note = noteOf(placement, days, t);
  return (
    <ProjectLink
      projectId={project.id}
      aria-current={selected || undefined}
      className={cx(
        "row-link relative items-stretch gap-0 text-caption after:pointer-events-none after:z-3",
        rowGround(selected),
      )}
      style={{ height: ROW_HEIGHT }}
    >
      <span className={cx(NAMES, "z-3 bg-(--row) text-control", selected && "text-fg")}>
        <ProjectMark project={project} areas={areas} />
        <span className="truncate" title={project.name}>
          {project.name}
        </span>
        <AgentBadge agent={project.agent} />
      </span>
      <span className="relative z-2 flex-1 overflow-x-clip whitespace-nowrap">
        {note ? (
          <span className={cx(BESIDE, "text-dim", note.side === "left" ? "left-2.5" : "right-2.5")}>
            {note.text}
          </span>
        ) : (
          <BarWithWords placement={placement} days={days} x={x} />
        )}
        {showsTarget(placement, days) && (
          <TargetMark
            project={project}
            color={color}
            size={12}
            className="top-3.5"
            style={{ left: x(span!.end) - 6 }}
          />
        )}
      </span>
    </ProjectLink>
  );
}

/** Words outside a bar. */
const BESIDE = "absolute top-3 -mx-1 bg-(--row) px-1";

function BarWithWords({ placement, days, x }: Pick<RowProps, "placement" | "days" | "x">) {
  const t = useTranslation();
  const bar = barOf(placement.span!, x, days);
  const words = progressOf(placement, t);
  const { inside, style } = wordsPlace(words, bar, x(days), {
    target: showsTarget(placement, days),
    arrow: placement.after !== null,
  });
  return (
    <>
      <ProjectBar placement={placement} className="top-2.25 h-5.5 rounded-[5px]" style={bar} />
      <span className={cx(inside ? "absolute top-3" : BESIDE, placement.waiting && "text-mut")} style={style}>
        {words}
      </span>
    </>
  );
}
