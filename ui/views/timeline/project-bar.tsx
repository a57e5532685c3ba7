import { fmtShort } from "../../../server/domain/date-words.ts";
import { DAYS, dayPos } from "../../../server/domain/day-axis.ts";
import { isVisible, type Span } from "../../../server/domain/spans.ts";
import type { Translator } from "../../../server/domain/translate.ts";
import { useTranslation } from "../../shell/language.tsx";
import { cx } from "../../shell/ui.tsx";
import { ProjectBar as ProgressBar, TargetMark } from "../roadmap/parts.tsx";
import { doneShare } from "../roadmap/placement.ts";
import { type AtEdge, rightOf, spanBox } from "./bars.ts";
import type { ProjectRow } from "./rows.ts";
import { type TimelineScale, textWidth } from "./scale.ts";
import { OffscreenMark } from "./task-bar.tsx";

type BarRow = ProjectRow & { span: Span };

/** What a project's bar says and shows, and the stretch that its words may use. */
export function projectLayout(row: BarRow, scale: TimelineScale, t: Translator) {
  const { project, started, span } = row;
  const waiting = !started && project.startDate !== null && project.startDate > scale.today;
  const label = waiting
    ? t("Starts {0}", [fmtShort(project.startDate!, t.language)])
    : `${Math.round(doneShare(row))}%`;
  const day = project.targetDate ? dayPos(scale.from, project.targetDate) + 0.5 : -1;
  const target = day >= 0 && day < DAYS ? day : null;
  const box = spanBox(span, scale);
  const width = textWidth(label);
  const fits = box.width >= width + 16;
  const words = fits ? box : { left: rightOf(box) + (target === null ? 6 : 20), width };
  return { waiting, label, target, box, fits, words, needed: fits ? width + 8 : width };
}

type Props = { row: BarRow; scale: TimelineScale; atEdge: AtEdge };

/** A project from its start to its target, filled as far as it is done. */
export function ProjectBar({ row, scale, atEdge }: Props) {
  const t = useTranslation();
  const { project, color, span } = row;
  const { waiting, label, target, box, fits, words } = projectLayout(row, scale, t);
  return (
    <div className="pointer-events-none absolute inset-0 z-2 whitespace-nowrap text-tiny">
      {isVisible(span) && (
        <>
          <ProgressBar
            placement={{ color, waiting, stats: row }}
            className="top-[7px] h-4 rounded-mark"
            style={box}
          />
          {atEdge !== "goes" && (
            <span className="absolute top-[7px] text-fg3" style={fits ? box : { left: words.left }}>
              <span
                className={cx(
                  fits ? "ml-2" : "bg-(--row)",
                  atEdge === "stays" && "sticky left-[calc(var(--names)+8px)]",
                )}
              >
                {label}
              </span>
            </span>
          )}
        </>
      )}
      {target !== null && (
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
