import { memo, type ReactNode } from "react";
import { isOpenTask } from "../../../server/domain/counts.ts";
import type { DrawnTask } from "../../../server/domain/spans.ts";
import { AreaMark, Icon, ProgressRing } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { once } from "../../shell/presses.ts";
import { cx } from "../../shell/ui.tsx";
import { doneShare } from "../roadmap/placement.ts";
import { placeOfRow } from "./bars.ts";
import type { AreaRow, ProjectRow, TaskRow, TimelineRow } from "./rows.ts";

/** Holds the names at the left edge while the days scroll. One for all: each of its kind costs the browser a layer. */
export function NamesColumn({ className, children }: { className?: string; children: ReactNode }) {
  return (
    <div
      data-names
      className={cx("sticky left-0 z-3 w-(--names) flex-none border-line border-r bg-panel", className)}
    >
      {children}
    </div>
  );
}

const NAME =
  "absolute inset-x-0 flex items-center gap-2 whitespace-nowrap border-line border-b pr-3 text-control focus-visible:-outline-offset-2";

type TaskProps = {
  row: TaskRow;
  isSelected: boolean;
  /** The pointer goes down on it: it may be about to open. */
  onReach: (task: DrawnTask) => void;
  onPress: (task: DrawnTask) => void;
};

export const TaskName = memo(function TaskName({ row, isSelected, onReach, onPress }: TaskProps) {
  const { task, nested } = row;
  return (
    <button
      type="button"
      aria-pressed={isSelected}
      title={task.title}
      onPointerDown={() => onReach(task)}
      onClick={once(() => onPress(task))}
      className={cx(
        NAME,
        isSelected ? "bg-sel" : "hover:bg-hover",
        nested ? "pl-11 group-data-tight/rows:pl-7.5" : "pl-6.5 group-data-tight/rows:pl-4",
        isOpenTask(task) ? "text-fg2" : "text-mut",
      )}
      style={placeOfRow(row)}
    >
      <span className="key group-data-tight/rows:hidden">{task.key}</span>
      <span className="truncate">{task.title}</span>
    </button>
  );
});

type GroupProps = {
  row: Exclude<TimelineRow, TaskRow>;
  onFold: (row: AreaRow | ProjectRow) => void;
};

export const GroupName = memo(function GroupName({ row, onFold }: GroupProps) {
  const t = useTranslation();
  if (row.kind === "cap") {
    return (
      <div className={cx(NAME, "pl-inset")} style={placeOfRow(row)}>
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
      disabled={isEmpty}
      aria-expanded={isEmpty ? undefined : row.open}
      onClick={() => onFold(row)}
      className={cx(
        NAME,
        "text-fg2 enabled:hover:bg-hover",
        row.kind === "area"
          ? "bg-strip pl-5 font-medium group-data-tight/rows:pl-3"
          : "pl-6.5 group-data-tight/rows:pl-4",
      )}
      style={placeOfRow(row)}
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
});
