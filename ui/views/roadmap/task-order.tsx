import Link from "next/link";
import { memo, type ReactNode } from "react";
import type { RoadmapItem } from "../../../server/app/data/roadmap.ts";
import { orderByIds } from "../../../server/domain/order.ts";
import type { TaskState } from "../../../server/domain/task-states.ts";
import type { Translator } from "../../../server/domain/translate.ts";
import type { Project, Task } from "../../../server/domain/types.ts";
import { actions } from "../../actions.ts";
import { useAction, useOptimisticList } from "../../shell/action.ts";
import { Icon, StatusIcon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { useIsNarrow } from "../../shell/narrow.ts";
import { once } from "../../shell/presses.ts";
import { useSameSpot } from "../../shell/same-spot.ts";
import { cx, IconButton } from "../../shell/ui.tsx";
import { RowSections } from "../../tasks/row-sections.tsx";

type OrderProps = {
  items: RoadmapItem[];
  selectedId: number | undefined;
  onPress: (task: Task) => void;
};

type TaskOrderProps = OrderProps & {
  project: Project;
  /** A task to scroll to at first. */
  reveal: string | null;
  /** What stands under the tasks. */
  children: ReactNode;
};

/** On wide screens: the selected project's tasks as they are to be done, which the user can change. */
export function TaskOrder({ project, items: stored, reveal, children, ...row }: TaskOrderProps) {
  const t = useTranslation();
  const [items, move] = useTaskOrder(stored);
  const { pressed, press, onClickCapture } = useSameSpot(move);
  const keepsLinkRoom = items.some(sessionOf);
  const head = (
    <h2 className="group-head">
      <span>
        {t("Task order")}
        <span className="num truncate">
          {project.name} · {t.count(items.length, "task")}
        </span>
      </span>
    </h2>
  );
  const tasks = {
    id: project.id,
    head,
    count: items.length,
    indexOf: (key: string) => items.findIndex(({ task }) => task.key === key),
    row: (index: number) => (
      <OrderRow
        key={items[index]!.task.id}
        item={items[index]!}
        place={index + 1}
        count={items.length}
        keepsLinkRoom={keepsLinkRoom}
        isMoving={pressed?.id === items[index]!.task.id}
        onMove={press}
        {...row}
      />
    ),
  };
  return (
    <section
      className="view max-md:hidden"
      aria-label={t("Task order")}
      data-counts-clicks
      onClickCapture={onClickCapture}
    >
      <RowSections sections={[tasks]} name={project.id} reveal={reveal}>
        {children}
      </RowSections>
    </section>
  );
}

/** The tasks as they are to stand, and the one that was moved for that. */
type Order = [ids: number[], moved: number];

const inOrder = (items: RoadmapItem[], [ids, moved]: Order) =>
  orderByIds(
    items.map((item) => ({ id: item.task.id, item })),
    ids,
    [moved],
  ).map(({ item }) => item);

/** By one place, down or up. */
type Move = { id: number; step: -1 | 1 };

function useTaskOrder(stored: RoadmapItem[]) {
  const { run } = useAction();
  const [items, show] = useOptimisticList(stored, inOrder);

  function move({ id, step }: Move) {
    const shown = items.map(({ task }) => task.id);
    const place = shown.indexOf(id) + step;
    if (!shown.includes(id) || !shown[place]) return;
    const order: Order = [shown.filter((other) => other !== id).toSpliced(place, 0, id), id];
    run(() => {
      show(order);
      return actions.reorderTasksAction(...order);
    });
  }
  return [items, move] as const;
}

type RowProps = Omit<OrderProps, "items"> & {
  item: RoadmapItem;
  /** Counted from 1. */
  place: number;
  count: number;
  keepsLinkRoom: boolean;
  /** The pointer rests where it moved the task from, and moves it on. */
  isMoving: boolean;
  onMove: (move: Move) => void;
};

function OrderRow({ item, place, count, keepsLinkRoom, isMoving, selectedId, onPress, onMove }: RowProps) {
  const t = useTranslation();
  const { task, state } = item;
  const selected = task.id === selectedId;
  const after = afterText(item, t);
  return (
    <div
      className={cx(
        "group/row relative flex h-row items-center border-line border-b pr-2.25 pl-inset text-caption",
        selected ? "bg-sel" : isMoving ? "bg-hover" : "bg-panel hover:bg-hover",
      )}
    >
      <button type="button" className="row-link" aria-pressed={selected} onClick={once(() => onPress(task))}>
        <span className="w-4 flex-none text-mut2 tabular-nums">{place}</span>
        <StatusIcon status={task.status} />
        <span className="key w-12.5 flex-none @max-md/view:hidden">{task.key}</span>
        <span className={cx("min-w-0 truncate text-body min-[1360px]:flex-1", titleTone(task, selected))}>
          {task.title}
        </span>
        <span className="relative z-1 w-27.5 flex-none truncate text-mut2 max-[1360px]:hidden" title={after}>
          {after}
        </span>
        {/* In columns where there is room for them, else in what the title leaves. */}
        <span className="whole relative z-1 flex-1 @max-xs/view:hidden min-[1360px]:w-52.5 min-[1360px]:flex-none">
          <StateText state={state} className="min-w-17 flex-1 text-right" />
        </span>
      </button>
      {keepsLinkRoom && (
        <span className="relative z-1 w-24.5 flex-none text-right @max-md/view:w-auto @max-md/view:pl-2">
          <SessionLink item={item} />
        </span>
      )}
      {/* Their room is kept, unless the titles need it more. */}
      <span className="relative z-1 flex bg-inherit pl-2 opacity-0 focus-within:opacity-100 group-hover/row:opacity-100 @max-md/view:pointer-fine:absolute @max-md/view:right-1 pointer-coarse:opacity-100">
        <IconButton
          className="size-small"
          title={t("Move up")}
          label={t("Move {0} up", [task.key])}
          // Not `disabled`: whoever gets there by key would lose the focus.
          aria-disabled={place === 1}
          onClick={() => onMove({ id: task.id, step: -1 })}
        >
          <Icon name="chevronDown" size={14} className="rotate-180" />
        </IconButton>
        <IconButton
          className="size-small"
          title={t("Move down")}
          label={t("Move {0} down", [task.key])}
          aria-disabled={place === count}
          onClick={() => onMove({ id: task.id, step: 1 })}
        >
          <Icon name="chevronDown" size={14} />
        </IconButton>
      </span>
    </div>
  );
}

/** About as many as a phone shows at once. */
const FIRST = 20;

/** On narrow screens, under its project: the same, to read. */
export function TaskOrderHere({ items, selectedId, onPress }: OrderProps) {
  const t = useTranslation();
  const drawn = useIsNarrow() === null ? items.slice(0, FIRST) : items;
  return (
    <>
      <h2 className="flex h-11 items-center gap-2 px-inset text-caption">
        <span className="font-medium text-fg3">{t("Task order")}</span>
        <span className="text-mut2">{t.count(items.length, "task")}</span>
      </h2>
      {drawn.map((item, index) => (
        <RowHere
          key={item.task.id}
          item={item}
          place={index + 1}
          selected={item.task.id === selectedId}
          onPress={onPress}
        />
      ))}
    </>
  );
}

type RowHereProps = Pick<RowProps, "item" | "place" | "onPress"> & { selected: boolean };

const RowHere = memo(function RowHere({ item, place, selected, onPress }: RowHereProps) {
  const t = useTranslation();
  const { task, state } = item;
  return (
    <div
      className={cx(
        "relative flex items-center gap-2 border-line border-t px-inset py-2 text-caption",
        selected && "bg-sel",
      )}
    >
      <button
        type="button"
        className="row-link items-start"
        aria-pressed={selected}
        onClick={once(() => onPress(task))}
      >
        <span className="w-4 flex-none text-mut2 leading-5 tabular-nums">{place}</span>
        <span className="grid h-5 place-items-center">
          <StatusIcon status={task.status} />
        </span>
        <span className="grid min-w-0 flex-1 gap-0.5">
          <span className={cx("truncate text-body", titleTone(task, selected))}>{task.title}</span>
          <span className="flex min-w-0 items-baseline gap-2">
            <span className="key">{task.key}</span>
            <StateText state={state} more={afterText(item, t)} className="whitespace-normal" />
          </span>
        </span>
      </button>
      <SessionLink item={item} />
    </div>
  );
});

const titleTone = ({ status }: Task, selected: boolean) =>
  status === "done" ? "text-mut" : selected ? "text-fg" : "text-fg2";

function afterText({ after, task }: RoadmapItem, t: Translator): string | undefined {
  if (after.length > 0) return t("After {0}", [after.join(", ")]);
  return task.agent === "human" ? t("Done by you") : undefined;
}

const TONES: Record<TaskState["tone"], string> = {
  waiting:
    "text-fg2 before:mr-1.5 before:inline-block before:size-1.5 before:rounded-full before:bg-accent before:align-[1px]",
  running: "text-fg3",
  active: "text-fg3",
  next: "text-mut",
  done: "text-mut2",
  queued: "text-mut2",
  idle: "text-mut2",
};

type StateProps = { state: TaskState; more?: string; className?: string };

function StateText({ state: { text, tone }, more, className }: StateProps) {
  return (
    <span className={cx("truncate", TONES[tone], className)} title={text}>
      {more ? `${text} · ${more}` : text}
    </span>
  );
}

/** The session in which an agent waits for the user. */
const sessionOf = ({ state, sessionId }: RoadmapItem) => (state.tone === "waiting" ? sessionId : null);

function SessionLink({ item }: { item: RoadmapItem }) {
  const t = useTranslation();
  const id = sessionOf(item);
  if (!id) return null;
  return (
    <Link href={`/sessions?s=${id}`} prefetch={false} className="btn small relative z-1">
      {t("Open session")}
    </Link>
  );
}
