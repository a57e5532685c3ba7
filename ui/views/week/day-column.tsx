import { memo, type PointerEvent as Press } from "react";
import { hhmm, minutesOf, timeOf } from "../../../server/domain/dates.ts";
import { blockMinutes } from "../../../server/domain/planner.ts";
import type { Task } from "../../../server/domain/types.ts";
import { AgentIcon, Icon, StatusIcon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { cx, Dot } from "../../shell/ui.tsx";
import { openActivity } from "../../tasks/open.ts";
import { useAddOnClick } from "../add-on-day.tsx";
import { pressable } from "../pressable.ts";
import { taskName } from "../task-look.ts";
import { isDone, isMovable, isPast, labelOf, type PlacedBlock, timesOf } from "./blocks.ts";
import { DAY_HEIGHT, type Drop, type Grip, minuteAt, yOf } from "./placing.ts";
import type { TakeHold } from "./use-week-drag.ts";

type BlocksProps = {
  day: string;
  blocks: readonly PlacedBlock[];
  now: string;
  selectedId: number | undefined;
  draggedId: number | undefined;
  onPress: (task: Task) => void;
  onTakeHold: TakeHold;
};

type ColumnProps = BlocksProps & {
  /** Whether the user works on this day. */
  works: boolean;
  /** Where the dragged task would land on this day. */
  landing: { task: Task; drop: Extract<Drop, { on: "grid" }> } | null;
  onHover: (day: string | null) => void;
  className: string;
};

/** The hours of one day. */
export function DayColumn({ works, landing, onHover, className, ...blocks }: ColumnProps) {
  const { day, now } = blocks;
  const addOnClick = useAddOnClick();
  return (
    <div
      data-drop="grid"
      data-day={day}
      className={cx("day-hours relative border-line border-l", !works && "off", className)}
      style={{ height: DAY_HEIGHT }}
      onPointerEnter={({ pointerType }) => pointerType === "mouse" && onHover(day)}
      onPointerLeave={() => onHover(null)}
      {...addOnClick(({ currentTarget, clientY }) => {
        const minute = minuteAt(clientY - currentTarget.getBoundingClientRect().top);
        const half = Math.max(0, Math.min(Math.floor(minute / 30) * 30, 1410));
        return { plannedDate: day, start: `${day}T${hhmm(half)}` };
      })}
    >
      <Blocks {...blocks} />
      {landing && <Landing {...landing} />}
      {now.startsWith(day) && (
        <div
          className="pointer-events-none absolute inset-x-0 z-3 h-0.5 bg-accent before:absolute before:-top-0.75 before:-left-1 before:size-2 before:rounded-full before:bg-accent"
          style={{ top: yOf(minutesOf(timeOf(now)!)) - 1 }}
        />
      )}
    </div>
  );
}

function Landing({ task, drop: { start, length } }: NonNullable<ColumnProps["landing"]>) {
  return (
    <div
      className="pointer-events-none absolute inset-x-0.5 z-3 overflow-hidden rounded-mark border border-accent border-dashed bg-accent-tint px-1.5 text-code text-fg"
      style={{ top: yOf(start) + 1, height: Math.max(18, yOf(length) - 2) }}
    >
      <p className="truncate">{taskName(task)}</p>
      <p className="truncate text-tiny">{`${hhmm(start)}–${hhmm(start + length)}`}</p>
    </div>
  );
}

/** Apart from their column, so that a drag over it draws none of them again. */
const Blocks = memo(function Blocks({ blocks, selectedId, draggedId, ...shared }: BlocksProps) {
  return blocks.map((block) => {
    const id = block.task?.id;
    return (
      <Block
        key={`${block.kind} ${block.id}`}
        block={block}
        selected={id !== undefined && id === selectedId}
        dragged={id !== undefined && id === draggedId}
        {...shared}
      />
    );
  });
});

type BlockProps = Omit<BlocksProps, "blocks" | "selectedId" | "draggedId"> & {
  block: PlacedBlock;
  selected: boolean;
  dragged: boolean;
};

const LOOK = { fixed: "", auto: "suggested", check: "review", pinned: "mine", session: "" };

function lookOf({ kind, agent }: PlacedBlock, past: boolean): string {
  if (agent) return cx("agent-tint", agent, past && "past");
  if (past) return kind === "fixed" ? "past" : "past over";
  return LOOK[kind];
}

function Block({ day, block, now, selected, dragged, onPress, onTakeHold }: BlockProps) {
  const t = useTranslation();
  const { kind, key, title, start, end, column, columns, task, activity, running } = block;
  const past = isPast(block, now);
  const height = Math.max(18, yOf(end) - yOf(start) - 2);
  const label = labelOf(block, t);

  function takeHold(press: Press, mode: Grip["mode"]) {
    if (!task) return;
    const grip = { task, mode, grab: 0, length: end - start, origin: { day, minute: start } };
    if (mode === "move") {
      const held = minuteAt(press.clientY - press.currentTarget.getBoundingClientRect().top);
      grip.grab = Math.max(0, Math.min(held, grip.length));
      if (kind === "auto") grip.length = blockMinutes(task);
    }
    onTakeHold(press, grip);
  }

  return (
    <div
      data-block
      data-item
      {...pressable(() => {
        if (task) onPress(task);
        else if (activity) openActivity(activity);
      })}
      {...{ title: label, "aria-label": label }}
      className={cx(
        "time-block group/block absolute px-1.5 text-code",
        lookOf(block, past),
        kind === "session" && "z-1",
        selected && "z-2 outline-2 outline-accent -outline-offset-1",
        dragged ? "dragged" : isDone(block) && "opacity-40 hover:opacity-90",
        isMovable(block) ? "cursor-grab" : "cursor-pointer",
      )}
      style={{
        top: yOf(start) + 1,
        height,
        left: `calc(2px + (100% - 4px) * ${column} / ${columns})`,
        width: `calc((100% - 4px) / ${columns}${columns > 1 ? " - 2px" : ""})`,
      }}
      onPointerDown={isMovable(block) ? (press) => takeHold(press, "move") : undefined}
    >
      <p className="flex items-center gap-1.25">
        <BlockMark block={block} past={past} />
        <span className="truncate">
          {key && <span className="text-mut md:@max-2xl/view:hidden">{key} </span>}
          {title}
        </span>
        {running && (
          <span
            className="ml-auto size-1.5 flex-none animate-pulse rounded-full"
            style={{ background: block.color }}
          />
        )}
        {height < 36 && !running && (
          <span className="ml-auto flex-none text-mut text-tiny md:hidden">{timesOf(block, t)}</span>
        )}
      </p>
      {height >= 36 && <p className="truncate text-mut text-tiny">{timesOf(block, t)}</p>}
      {kind === "pinned" &&
        (["top", "bottom"] as const).map((edge) => (
          <span
            key={edge}
            className={cx(
              "absolute inset-x-0 h-1.5 cursor-ns-resize opacity-0 group-hover/block:opacity-100",
              edge === "top" ? "top-0 border-t-2" : "bottom-0 border-b-2",
              "border-mut",
            )}
            onPointerDown={(press) => takeHold(press, edge)}
          />
        ))}
    </div>
  );
}

function BlockMark({ block: { kind, agent, task, color }, past }: { block: PlacedBlock; past: boolean }) {
  if (kind === "check") {
    return <Icon name="terminal" size={12} strokeWidth={2} className={past ? "text-dim" : "text-accent"} />;
  }
  if (agent) return <AgentIcon agent={agent} size={11} />;
  if (kind === "pinned" && task) return <StatusIcon status={task.status} size={11} />;
  return <Dot color={color} size={6} />;
}
