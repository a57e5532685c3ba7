import { fmtShort } from "../../../server/domain/dates.ts";
import { DAYS, dayPos } from "../../../server/domain/day-axis.ts";
import { isVisible, type Span } from "../../../server/domain/spans.ts";
import { useTranslation } from "../../shell/language.tsx";
import { cx } from "../../shell/ui.tsx";
import { ProjectBar as ProgressBar, TargetMark } from "../roadmap/parts.tsx";
import { doneShare } from "../roadmap/placement.ts";
import { rightOf, spanBox } from "./bars.ts";
import type { ProjectRow } from "./rows.ts";
import { type TimelineScale, textWidth } from "./scale.ts";
import { OffscreenMark } from "./task-bar.tsx";

type Props = { row: ProjectRow & { span: Span }; scale: TimelineScale; isCut: boolean };

/** A project from its start to its target, filled as far as it is done. */
export function ProjectBar({ row, scale, isCut }: Props) {
  const t = useTranslation();
  const { project, color, started, span } = row;
  const waiting = !started && project.startDate !== null && project.startDate > scale.today;
  const label = waiting
    ? t("Starts {0}", [fmtShort(project.startDate!, t.language)])
    : `${Math.round(doneShare(row))}%`;
  const target = project.targetDate ? dayPos(scale.from, project.targetDate) + 0.5 : null;
  const showsTarget = target !== null && target >= 0 && target < DAYS;
  const box = spanBox(span, scale);
  const fits = box.width >= textWidth(label) + 16;
  return (
    <div className="pointer-events-none absolute inset-0 z-2 whitespace-nowrap text-tiny">
      {isVisible(span) && (
        <>
          <ProgressBar
            placement={{ color, waiting, stats: row }}
            className="top-[7px] h-4 rounded-mark"
            style={box}
          />
          <span
            className="absolute top-[7px] text-fg3"
            style={fits ? box : { left: rightOf(box) + (showsTarget ? 20 : 6) }}
          >
            <span className={cx(fits && "ml-2", isCut && "sticky left-[calc(var(--names)+8px)]")}>
              {label}
            </span>
          </span>
        </>
      )}
      {showsTarget && (
        <TargetMark
          project={project}
          color={color}
          size={12}
          className="pointer-events-auto top-[9px]"
          style={{ left: scale.X(target) - 6 }}
        />
      )}
      <OffscreenMark span={span} scale={scale} />
    </div>
  );
}
