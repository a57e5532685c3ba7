import Link from "next/link";
import { type ReactNode, type RefObject, useLayoutEffect, useRef } from "react";
import { dateOnly, fmtTime } from "../../../server/domain/dates.ts";
import { projectColor } from "../../../server/domain/palette.ts";
import type { Task } from "../../../server/domain/types.ts";
import { Diamond, Icon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { usePopover } from "../../shell/popover.tsx";
import { once } from "../../shell/presses.ts";
import { cx, Dot } from "../../shell/ui.tsx";
import { openActivity } from "../../tasks/open.ts";
import { pressable } from "../pressable.ts";
import { areaColor, type Places, taskName } from "../task-look.ts";
import { type ChipActions, ChipMenu, type MenuKind } from "./chip-menu.tsx";
import type { MonthChip, TaskChip } from "./chips.ts";
import type { MonthDrag } from "./use-month-drag.ts";

export type ChipContext = {
  places: Places;
  today: string;
  selectedId: number | undefined;
  /** The task whose date was changed last. */
  movedId: RefObject<number | null>;
  drag: MonthDrag;
  actions: ChipActions;
};

const LOOK =
  "flex h-5.5 w-full min-w-0 flex-none items-center gap-1.25 rounded-mark px-1.25 text-code @max-[56px]/day:gap-0.5 @max-[56px]/day:px-0.5";
const TIME = "tabular-nums @max-[72px]/day:hidden";
const FRAMED = "border bg-panel hover:bg-hover";
const QUIET = "border-line2 text-fg2";

export function Chip({ chip, ctx }: { chip: MonthChip; ctx: ChipContext }) {
  const t = useTranslation();
  const { areas } = ctx.places;
  if (chip.kind === "event") {
    const { activity, past } = chip;
    return (
      <button
        type="button"
        title={`${fmtTime(activity.start)}–${fmtTime(activity.end)} ${activity.title}`}
        className={cx(LOOK, "hover:bg-hover", past ? "text-dim" : "text-fg2")}
        onClick={once(() => openActivity(activity))}
      >
        <Dot color={areaColor(areas, activity.areaId)} size={6} />
        <span className={TIME}>{fmtTime(activity.start)}</span>
        <span className="truncate">{activity.title}</span>
      </button>
    );
  }
  if (chip.kind === "target") {
    const { project } = chip;
    return (
      <Link
        prefetch={false}
        href={`/project/${project.id}`}
        title={t("{0} target date", [project.name])}
        className={cx(LOOK, FRAMED, QUIET)}
      >
        <Diamond color={projectColor(project, areas)} size={10} />
        <span className="truncate">{project.name}</span>
      </Link>
    );
  }
  return <DatedTask chip={chip} ctx={ctx} />;
}

function DatedTask({ chip, ctx }: { chip: TaskChip; ctx: ChipContext }) {
  const { kind, task } = chip;
  const { dragged, source } = ctx.drag;
  const time = chip.kind === "due" ? chip.time : null;
  const icon = { due: "flag", plan: "calendarCheck", done: "check" } as const;
  return (
    <MenuButton
      task={task}
      kind={kind}
      ctx={ctx}
      {...(kind === "done" ? {} : source(task, kind))}
      className={cx(
        LOOK,
        kind === "done" ? "text-dim line-through hover:bg-hover" : cx(FRAMED, toneOf(chip, ctx.today)),
        dragged?.key === task.key && dragged.kind === kind && "dragged",
      )}
    >
      <Icon name={icon[kind]} size={11} strokeWidth={2} className="@max-[56px]/day:size-2" />
      {time && <span className={TIME}>{time}</span>}
      <span className="truncate">{task.title}</span>
    </MenuButton>
  );
}

function toneOf(chip: TaskChip, today: string): string {
  if (chip.kind !== "due") return QUIET;
  if (chip.overdue) return "border-danger-line text-danger";
  return dateOnly(chip.task.dueDate!) === today ? "border-ctl font-medium text-fg" : QUIET;
}

type MenuButtonProps = Partial<ReturnType<MonthDrag["source"]>> & {
  task: Task;
  kind: MenuKind;
  ctx: ChipContext;
  className: string;
  children: ReactNode;
};

/** A task that opens its menu. It is no real button, since not every browser drags those. */
export function MenuButton({ task, kind, ctx, className, children, ...source }: MenuButtonProps) {
  const element = useRef<HTMLDivElement>(null);
  const { anchor, close, trigger } = usePopover();
  const { movedId, selectedId } = ctx;
  useLayoutEffect(() => {
    // With its new date the task is another element, where the keyboard goes on.
    const isLost = movedId.current === task.id && document.activeElement === document.body;
    if (isLost) element.current!.focus({ preventScroll: true });
  }, [movedId, task.id]);
  const chosen = anchor !== null || (kind !== "none" && task.id === selectedId);
  return (
    <>
      <div
        ref={element}
        {...pressable(() => element.current!.click())}
        {...trigger}
        {...source}
        title={taskName(task)}
        className={cx(className, chosen && "outline-2 outline-accent -outline-offset-1")}
      >
        {children}
      </div>
      {anchor && <ChipMenu {...{ task, kind, anchor, actions: ctx.actions, onClose: close }} />}
    </>
  );
}
