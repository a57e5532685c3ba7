import type { MouseEvent, PointerEvent as Press } from "react";
import { memo, type ReactNode } from "react";
import { isOpenTask } from "../../../server/domain/counts.ts";
import type { TaskState } from "../../../server/domain/timeline.ts";
import type { Task } from "../../../server/domain/types.ts";
import { AreaMark, Icon, ProgressRing } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { cx } from "../../shell/ui.tsx";
import { doneShare } from "../roadmap/placement.ts";
import { useAddOnClick } from "../view-helpers.tsx";
import { NAMES } from "./axis-header.tsx";
import type { BarPart } from "./bar-drag.ts";
import { ProjectBar } from "./project-bar.tsx";
import type { AreaRow, ProjectRow, TaskRow, TimelineRow } from "./rows.ts";
import { DAYS, dayAt, type TimelineScale } from "./scale.ts";
import { type Layers, type LinkSide, TaskBar } from "./task-bar.tsx";

/** A name, and what lies beside it on the axis. */
function RowFrame({
  row,
  className,
  children,
}: {
  row: TimelineRow;
  className?: string;
  children: ReactNode;
}) {
  return (
    <div
      className={cx("absolute inset-x-0 flex border-line border-b bg-(--row)", className)}
      style={{ top: row.y, height: row.h }}
    >
      {children}
    </div>
  );
}

const NAME = cx(
  NAMES,
  "flex items-center gap-2 overflow-hidden whitespace-nowrap border-line border-r bg-(--row,var(--panel)) pr-3 text-control focus-visible:-outline-offset-2",
);

type TaskProps = {
  row: TaskRow;
  state: TaskState;
  scale: TimelineScale;
  layers: Layers;
  isSelected: boolean;
  dragText: string | null;
  isLinkTarget: boolean;
  onPress: (task: Task) => void;
  /** Not on a narrow screen. */
  onBarDrag?: (press: Press, row: TaskRow, part: BarPart) => void;
  onLinkDrag?: (press: Press, row: TaskRow, side: LinkSide) => void;
};

export const TaskLine = memo(function TaskLine({
  row,
  isSelected,
  onPress,
  onBarDrag,
  onLinkDrag,
  ...bar
}: TaskProps) {
  const { task, nested } = row;
  const isOpen = isOpenTask(task);
  return (
    <RowFrame row={row} className={isSelected ? "[--row:var(--sel)]" : undefined}>
      <button
        type="button"
        data-names
        aria-pressed={isSelected}
        title={task.title}
        onClick={() => onPress(task)}
        className={cx(
          NAME,
          "hover:bg-hover",
          nested ? "pl-11 group-data-tight/rows:pl-7.5" : "pl-6.5 group-data-tight/rows:pl-4",
          isOpen ? "text-fg2" : "text-mut",
        )}
      >
        <span className="key group-data-tight/rows:hidden">{task.key}</span>
        <span className="truncate">{task.title}</span>
      </button>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the name beside it has the keys */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: as above */}
      <div className="relative flex-1" onClick={() => onPress(task)}>
        <TaskBar
          row={row}
          onBarDrag={isOpen ? onBarDrag : undefined}
          onLinkDrag={isOpen && bar.layers.deps ? onLinkDrag : undefined}
          {...bar}
        />
      </div>
    </RowFrame>
  );
});

type GroupProps = {
  row: Exclude<TimelineRow, TaskRow>;
  scale: TimelineScale;
  /** The day under the pointer. */
  hovered: number | null;
  onHover: (rowId: string, day: number | null) => void;
  onFold: (row: AreaRow | ProjectRow) => void;
  /** What the first row shows. */
  children?: ReactNode;
};

/** A row without a task. Its empty space adds one to that day. */
export const GroupLine = memo(function GroupLine({
  row,
  scale,
  hovered,
  onHover,
  onFold,
  children,
}: GroupProps) {
  const addOnClick = useAddOnClick();
  const dayOf = ({ clientX, currentTarget }: MouseEvent) => {
    const { left } = currentTarget.getBoundingClientRect();
    return Math.max(0, Math.min(DAYS - 1, Math.floor((clientX - left) / scale.dayW)));
  };
  return (
    <RowFrame row={row} className={row.kind === "area" ? "[--row:var(--strip)]" : undefined}>
      <GroupName row={row} onFold={onFold} />
      <div
        className="relative flex-1"
        {...addOnClick((click) => ({ plannedDate: dayAt(scale.from, dayOf(click)), ...placeOf(row) }))}
        onPointerMove={(pointer) => pointer.pointerType === "mouse" && onHover(row.id, dayOf(pointer))}
        onPointerLeave={() => onHover(row.id, null)}
      >
        {children}
        {row.kind === "proj" && row.span && <ProjectBar row={{ ...row, span: row.span }} scale={scale} />}
        {hovered !== null && <HoveredDay day={hovered} row={row} scale={scale} />}
      </div>
    </RowFrame>
  );
});

function placeOf(row: GroupProps["row"]) {
  if (row.kind === "proj") return { projectId: row.project.id };
  return row.kind === "area" ? { areaId: row.area?.id } : {};
}

function GroupName({ row, onFold }: Pick<GroupProps, "row" | "onFold">) {
  const t = useTranslation();
  if (row.kind === "cap") {
    return (
      <div data-names className={cx(NAME, "pl-5 group-data-tight/rows:pl-3")}>
        <span className="text-fg2">{t("Your time")}</span>
        <span className="truncate text-caption text-mut2 group-data-tight/rows:hidden">
          {t("hours planned per day")}
        </span>
      </div>
    );
  }
  const isEmpty = row.kind === "proj" && row.total === 0;
  return (
    <button
      type="button"
      data-names
      disabled={isEmpty}
      aria-expanded={isEmpty ? undefined : row.open}
      onClick={() => onFold(row)}
      className={cx(
        NAME,
        "enabled:hover:bg-hover",
        row.kind === "area"
          ? "pl-5 font-medium text-fg2 group-data-tight/rows:pl-3"
          : "pl-6.5 text-fg2 group-data-tight/rows:pl-4",
      )}
    >
      <span className="w-3 flex-none text-mut2">
        {!isEmpty && <Icon name={row.open ? "chevronDown" : "chevronRight"} size={12} />}
      </span>
      {row.kind === "proj" ? (
        <>
          <ProgressRing pct={doneShare(row)} color={row.color} />
          <span className="min-w-0 flex-1 truncate" title={row.project.name}>
            {row.project.name}
          </span>
          <span className="text-caption text-mut2 group-data-tight/rows:hidden">
            {isEmpty ? t("No tasks") : t("{0} of {1}", [row.done, row.total])}
          </span>
        </>
      ) : (
        <>
          <span className="grid w-3.5 flex-none place-items-center text-mut">
            {row.area ? <AreaMark area={row.area} /> : <Icon name="inbox" size={14} />}
          </span>
          <span className="truncate">{row.name}</span>
        </>
      )}
    </button>
  );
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
