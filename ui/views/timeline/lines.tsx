import { type MouseEvent, memo, type PointerEvent as Press, type ReactNode } from "react";
import { isOpenTask } from "../../../server/domain/counts.ts";
import { DAYS } from "../../../server/domain/day-axis.ts";
import type { DrawnTask } from "../../../server/domain/spans.ts";
import type { TaskState } from "../../../server/domain/task-states.ts";
import { Icon } from "../../shell/icons.tsx";
import { once } from "../../shell/presses.ts";
import { cx } from "../../shell/ui.tsx";
import { useAddOnClick } from "../add-on-day.tsx";
import type { BarPart } from "./bar-drag.ts";
import { type AtEdge, placeOfRow } from "./bars.ts";
import { ProjectBar } from "./project-bar.tsx";
import type { TaskRow, TimelineRow } from "./rows.ts";
import { dayAt, type TimelineScale } from "./scale.ts";
import { type Layers, type LinkSide, TaskBar } from "./task-bar.tsx";

/* What lies beside the names, under the days. */

const LINE = "absolute inset-x-0 border-line border-b";

type TaskProps = {
  row: TaskRow;
  state: TaskState;
  scale: TimelineScale;
  layers: Layers;
  atEdge: AtEdge;
  isSelected: boolean;
  dragText: string | null;
  isLinkTarget: boolean;
  onReach: (task: DrawnTask) => void;
  onPress: (task: DrawnTask) => void;
  /** Not on a narrow screen. */
  onBarDrag?: (press: Press, row: TaskRow, part: BarPart) => void;
  onLinkDrag?: (press: Press, row: TaskRow, side: LinkSide) => void;
};

export const TaskLine = memo(function TaskLine({
  row,
  isSelected,
  onReach,
  onPress,
  onBarDrag,
  onLinkDrag,
  ...bar
}: TaskProps) {
  const isOpen = isOpenTask(row.task);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the task's name has the keys
    // biome-ignore lint/a11y/useKeyWithClickEvents: as above
    <div
      className={cx(LINE, isSelected && "bg-sel [--row:var(--sel)]")}
      style={placeOfRow(row)}
      onPointerDown={() => onReach(row.task)}
      onClick={once(() => onPress(row.task))}
    >
      <TaskBar
        row={row}
        onBarDrag={isOpen ? onBarDrag : undefined}
        onLinkDrag={isOpen && bar.layers.deps ? onLinkDrag : undefined}
        {...bar}
      />
    </div>
  );
});

type GroupProps = {
  row: Exclude<TimelineRow, TaskRow>;
  scale: TimelineScale;
  atEdge: AtEdge;
  /** The day under the pointer. */
  hovered: number | null;
  onHover: (rowId: string, day: number | null) => void;
  /** What the first row shows. */
  children?: ReactNode;
};

/** A line without a task. Its empty space adds one to that day. */
export const GroupLine = memo(function GroupLine({
  row,
  scale,
  atEdge,
  hovered,
  onHover,
  children,
}: GroupProps) {
  const addOnClick = useAddOnClick();
  const dayOf = ({ clientX, currentTarget }: MouseEvent) => {
    const { left } = currentTarget.getBoundingClientRect();
    return Math.max(0, Math.min(DAYS - 1, Math.floor((clientX - left) / scale.dayW)));
  };
  return (
    <div
      className={cx(LINE, row.kind === "area" && "bg-strip")}
      style={placeOfRow(row)}
      {...addOnClick((click) => ({ plannedDate: dayAt(scale.from, dayOf(click)), ...groupOf(row) }))}
      onPointerMove={(pointer) => pointer.pointerType === "mouse" && onHover(row.id, dayOf(pointer))}
      onPointerLeave={() => onHover(row.id, null)}
    >
      {children}
      {row.kind === "proj" && row.span && (
        <ProjectBar row={{ ...row, span: row.span }} scale={scale} atEdge={atEdge} />
      )}
      {hovered !== null && <HoveredDay day={hovered} row={row} scale={scale} />}
    </div>
  );
});

function groupOf(row: GroupProps["row"]) {
  if (row.kind === "proj") return { projectId: row.project.id };
  return row.kind === "area" ? { areaId: row.area?.id } : {};
}

function HoveredDay({ day, row, scale }: { day: number; row: TimelineRow; scale: TimelineScale }) {
  const left = scale.X(day);
  return (
    <span
      className="pointer-events-none absolute grid place-items-center rounded-mark border border-ctl border-dashed text-mut"
      style={{
        left: left + 1,
        width: Math.max(4, scale.X(day + 1) - left - 2),
        top: (row.h - 1 - 18) / 2,
        height: 18,
      }}
    >
      {scale.dayW >= 16 && <Icon name="plus" size={12} />}
    </span>
  );
}
