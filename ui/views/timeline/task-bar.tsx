import type { PointerEvent as Press } from "react";
import { AGENT_LABEL } from "../../../server/domain/agents.ts";
import { isOpenTask } from "../../../server/domain/counts.ts";
import { isLiveSession } from "../../../server/domain/sessions.ts";
import { isVisible, type Run, runSpan, type Span } from "../../../server/domain/spans.ts";
import type { TaskState } from "../../../server/domain/task-states.ts";
import { Icon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { cx } from "../../shell/ui.tsx";
import { fill, tint } from "../task-look.ts";
import type { BarPart } from "./bar-drag.ts";
import { type AtEdge, barLayout, dueFlag, offscreenText, rightOf, runBox, runTitle } from "./bars.ts";
import type { TaskRow } from "./rows.ts";
import type { TimelineScale } from "./scale.ts";

export type Layers = Record<"tasks" | "sessions" | "blocks" | "deadlines" | "deps", boolean>;

export type LinkSide = "start" | "end";

type BarProps = {
  row: TaskRow;
  state: TaskState;
  scale: TimelineScale;
  layers: Layers;
  /** Words that stay in sight cost the browser a layer. */
  atEdge: AtEdge;
  /** What it says instead while it is dragged. */
  dragText: string | null;
  isLinkTarget: boolean;
  onBarDrag?: (press: Press, row: TaskRow, part: BarPart) => void;
  onLinkDrag?: (press: Press, row: TaskRow, side: LinkSide) => void;
};

/** What a task's row shows on the axis. Where it can be dragged it has handles. */
export function TaskBar({
  row,
  state,
  scale,
  layers,
  atEdge,
  dragText,
  isLinkTarget,
  onBarDrag,
  onLinkDrag,
}: BarProps) {
  const t = useTranslation();
  const { task, span, sessions } = row;
  const isShown = layers.tasks && isVisible(span);
  const label = dragText ?? state.short;
  const { look, box, flag, dot, after, place } = barLayout(row, label, scale, layers.deadlines);
  // The middle of a short bar stays free: it moves the task.
  const edge = Math.min(8, Math.floor((box.width - 8) / 2));
  const due = flag === null ? null : { left: flag, ...dueFlag(task, span.due!, scale, t) };
  return (
    <>
      {/* Over the arrows, which it lets the pointer through to. */}
      <div className="group/bar pointer-events-none absolute inset-0 z-2 whitespace-nowrap text-tiny *:absolute">
        {isShown && (
          <div
            title={`${task.key} · ${state.text}`}
            className={cx(
              "pointer-events-auto top-1 flex h-4.5 items-center rounded-mark border bg-(--row)",
              look.dashed && "border-dashed",
              atEdge === "stays" && "overflow-clip",
              look.text,
              onBarDrag && "cursor-grab",
              isLinkTarget && "outline-2 outline-accent",
            )}
            style={{
              ...box,
              backgroundImage: look.background && fill(look.background),
              borderColor: look.borderColor,
            }}
            onPointerDown={onBarDrag && ((press) => onBarDrag(press, row, "move"))}
          >
            {atEdge !== "goes" && (
              <span
                className={cx(
                  "flex items-center gap-1 *:first:ml-1.75",
                  atEdge === "stays" && "sticky left-(--names)",
                )}
              >
                {look.check && box.width >= 24 && <Icon name="check" size={10} strokeWidth={2.2} />}
                {place === "inside" && <span>{label}</span>}
              </span>
            )}
            {onBarDrag &&
              edge >= 3 &&
              EDGES.map(({ part, title, className }) => (
                <span
                  key={part}
                  title={t(title)}
                  className={cx("absolute inset-y-0 cursor-ew-resize", className)}
                  style={{ width: edge }}
                  onPointerDown={(press) => onBarDrag(press, row, part)}
                >
                  <span className="absolute inset-y-1 left-1/2 w-0.5 -translate-x-1/2 rounded-full bg-mut not-group-hover/bar:invisible" />
                </span>
              ))}
          </div>
        )}
        {isShown && onLinkDrag && (
          <>
            <LinkHandle
              title={t("Drag to a task this one waits for")}
              className="justify-start"
              style={{ left: box.left - 14, width: 14 }}
              onPointerDown={(press) => onLinkDrag(press, row, "start")}
            />
            <LinkHandle
              title={t("Drag to a task that waits for this one")}
              className="justify-end"
              style={{ left: rightOf(box), width: after + 10 - rightOf(box) }}
              onPointerDown={(press) => onLinkDrag(press, row, "end")}
            />
          </>
        )}
        {due && (
          <span
            title={due.title}
            className={cx("pointer-events-auto top-[7px]", due.color)}
            style={{ left: due.left }}
            // It lies on the handle of the bar's end.
            onPointerDown={isShown && onLinkDrag ? (press) => onLinkDrag(press, row, "end") : undefined}
          >
            <Icon name="flag" size={12} strokeWidth={2} />
          </span>
        )}
        {look.dot && <span className="top-2.5 size-[7px] rounded-full bg-accent" style={{ left: dot }} />}
        {isShown && place !== "inside" && !atEdge && (
          <span
            className={cx(
              "top-[5px] bg-(--row)",
              dragText === null ? "text-dim" : "text-fg2",
              onLinkDrag &&
                (place === "right" ? "group-hover/bar:translate-x-2.5" : "group-hover/bar:-translate-x-2.5"),
            )}
            style={place === "right" ? { left: after + 2 } : { right: scale.gridW - box.left + 6 }}
          >
            {label}
          </span>
        )}
        {layers.sessions &&
          sessions.map((run) => <RunMark key={run.id} run={run} color={row.color} scale={scale} />)}
      </div>
      {layers.tasks && isOpenTask(task) && <OffscreenMark span={span} scale={scale} />}
    </>
  );
}

const EDGES = [
  { part: "start", title: "Drag to change when it starts", className: "left-0" },
  { part: "end", title: "Drag to change when it's due", className: "right-0" },
] as const;

type HandleProps = {
  title: string;
  className: string;
  style: { left: number; width: number };
  onPointerDown: (press: Press) => void;
};

/** Its ring lies at its outer end. */
function LinkHandle({ className, ...rest }: HandleProps) {
  return (
    <span
      className={cx(
        "group/handle pointer-events-auto top-1 flex h-4.5 cursor-crosshair items-center",
        className,
      )}
      {...rest}
    >
      <span className="size-2 rounded-full border-[1.5px] border-mut bg-panel not-group-hover/bar:invisible group-hover/handle:scale-130 group-hover/handle:border-accent" />
    </span>
  );
}

function RunMark({ run, color, scale }: { run: Run; color: string; scale: TimelineScale }) {
  const t = useTranslation();
  const span = runSpan(run, scale.from, scale.now);
  if (!isVisible(span)) return null;
  const { left, width } = runBox(span, scale);
  return (
    <span
      title={runTitle(run, AGENT_LABEL[run.agent], t)}
      className="pointer-events-auto top-[21px] flex h-[9px] items-center"
      style={{ left, width }}
    >
      <span className="h-[3px] flex-1 rounded-full" style={{ background: runColor(run, color) }} />
    </span>
  );
}

function runColor(run: Run, color: string): string {
  if (isLiveSession(run)) return color;
  if (run.status === "finished") return "var(--accent)";
  return run.status === "done" ? tint(color, 50) : "var(--ctl)";
}

/** Says at an end of the axis on which day beyond it a bar lies. */
export function OffscreenMark({ span, scale }: { span: Span; scale: TimelineScale }) {
  const t = useTranslation();
  const mark = offscreenText(span, scale.from, t);
  if (!mark) return null;
  return (
    <span
      className={cx(
        "pointer-events-none absolute inset-y-0 flex items-center text-dim text-tiny",
        mark.side === "left" ? "left-2" : "right-2",
      )}
    >
      {mark.text}
    </span>
  );
}
