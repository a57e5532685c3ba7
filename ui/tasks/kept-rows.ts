import { useLayoutEffect, useMemo, useState, useSyncExternalStore } from "react";
import type { Task } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { isPageCovered } from "../shell/layers.ts";

/*
 * Whoever changes a task may take it out of its group. Its row stays where it was until the hand leaves it: another
 * click on that spot is still about the same task.
 */

export type Kept = {
  id: number;
  /** What is known of it by now: the page may list the task no longer. */
  changes: Partial<Task>;
  /** Changed in its panel. The list isn't under the hand, and may show at once where the task belongs. */
  inPanel?: boolean;
};

// Replaced, never changed in place. The latest is the last.
let kept: readonly Kept[] = [];
const watchers = new Set<() => void>();

function keep(next: readonly Kept[]) {
  if (next.length === kept.length && next.every((one, at) => one === kept[at])) return;
  kept = next;
  for (const tell of watchers) tell();
}

/**
 * Changes a task by its row or its panel, which both have its id as `data-task`. `began` has the lists that the user saw
 * when they changed them.
 */
export function changeTask(id: number, changes: Partial<Task>, inPanel = false, began?: Pick<Task, "needs">) {
  const earlier = kept.find((one) => one.id === id)?.changes;
  keep([...kept.filter((one) => one.id !== id), { id, changes: { ...earlier, ...changes }, inPanel }]);
  return actions.updateTaskAction(id, changes, began);
}

/** Shows a kept row as its task is now. The panel learns more of it than what was chosen by `changeTask`. */
export function updateKept(task: Task) {
  keep(kept.map((one) => (one.id === task.id ? { ...one, changes: task } : one)));
}

/** The panel of a task is closed. A row that has the focus takes it along to where it moves. */
export function letGo(id: number) {
  const title = `.task-row[data-task="${id}"] > .title`;
  const hasFocus = document.activeElement?.matches(title);
  keep(kept.filter((one) => one.id !== id || !one.inPanel));
  if (hasFocus)
    queueMicrotask(() => document.querySelector<HTMLElement>(title)?.focus({ preventScroll: true }));
}

export function deleteTask(id: number) {
  keep(kept.filter((one) => one.id !== id));
  return actions.deleteTaskAction(id);
}

function watch(tell: () => void) {
  watchers.add(tell);
  const listening = new AbortController();
  const { signal } = listening;
  window.addEventListener("pointermove", onPointer, { signal });
  window.addEventListener("pointerdown", onPointer, { signal });
  window.addEventListener("click", onPointer, { signal });
  window.addEventListener("focusin", onFocus, { signal });
  document.documentElement.addEventListener("mouseleave", () => keep([]), { signal });
  return () => {
    watchers.delete(tell);
    listening.abort();
  };
}

const isOn = (target: Element, { id, inPanel }: Kept) =>
  target.closest(`${inPanel ? ".panel" : ""}[data-task="${id}"]`) !== null;

function onPointer({ target, type, pointerType }: PointerEvent) {
  // A menu of the task may lie anywhere, and be gone with its click.
  if (kept.length === 0 || isPageCovered() || !(target instanceof Element) || !target.isConnected) return;
  const pointed = target.closest(".rows section > *");
  // Rows that moved between a finger's touch and its click would put another one under it.
  const mayClick = type === "pointerdown" || (type === "pointermove" && pointerType === "touch");
  keep(
    kept.filter((one) => {
      if (isOn(target, one)) return true;
      return one.inPanel ? mayClick : type === "click" || (pointed && wouldMove(pointed, one));
    }),
  );
}

/** Whether a row that left now would take another from under the pointer, which may be on its way to tick that. */
function wouldMove(pointed: Element, { id, changes }: Kept): boolean {
  const row = document.querySelector(`.rows [data-task="${id}"]`);
  if (!row) return false;
  const isBelow = (row.compareDocumentPosition(pointed) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;
  // What is done goes down the list, or out of it. Other tasks may come in again above.
  return isBelow || changes.status !== "done";
}

let isGoingOn = false;

/** The keyboard moves on. The pointer gives the focus to what it presses, too. */
function onFocus({ target }: FocusEvent) {
  if (isGoingOn || isPageCovered() || !(target instanceof Element) || !target.matches(":focus-visible"))
    return;
  keep(kept.filter((one) => isOn(target, one)));
}

/**
 * Whoever ticks tasks by key goes on with the next: the focus would be lost with its row. What is finished already isn't
 * next, or one more key press would take it up again.
 */
function goOnToNext({ id, changes }: Kept) {
  const tick = document.activeElement;
  if (!tick?.matches(`[data-task="${id}"] > .tick:focus-visible`)) return;
  const ticks = [...document.querySelectorAll<HTMLElement>(".rows .tick")];
  const isFinishing = changes.status === "done";
  isGoingOn = true;
  ticks
    .slice(ticks.indexOf(tick as HTMLElement) + 1)
    .find((next) => (next.closest(".closed") === null) === isFinishing)
    ?.focus();
  isGoingOn = false;
  keep(kept.slice(-1));
}

type Group = { id: string; tasks: Task[] };

/** A group and the rows that it shows. */
type Shown<Of extends Group> = { group: Of; rows: Task[] };

/** The place behind the nearest of those before that are still there. */
function placeBehind<Item>(before: Item[], now: Item[], idOf: (item: Item) => unknown): number {
  const ids = now.map(idOf);
  return ids.indexOf(before.map(idOf).findLast((id) => ids.includes(id))) + 1;
}

/**
 * Puts a kept task where it was before it was changed. Where it belongs now it shows too if that is further down, where
 * it moves nothing under the hand: "Done 1" isn't empty.
 */
export function withKept<Of extends Group>(
  shown: Shown<Of>[],
  before: Shown<Of>[],
  { id, changes }: Kept,
): Shown<Of>[] {
  const isKept = (task: Task) => task.id === id;
  const now = shown.flatMap(({ rows }) => rows).find(isKept);
  const all = [...shown];
  // It may have been the last of its group.
  before.forEach(({ group, rows }, at) => {
    if (!rows.some(isKept) || all.some((other) => other.group.id === group.id)) return;
    const place = placeBehind(before.slice(0, at), all, (one) => one.group.id);
    all.splice(place, 0, { group: { ...group, tasks: [] }, rows: [] });
  });
  const earlierIn = ({ group }: Shown<Of>) => before.find((other) => other.group.id === group.id)?.rows ?? [];
  const last = all.findLastIndex((one) => earlierIn(one).some(isKept));
  return all.map((one, index) => {
    const { group, rows } = one;
    const earlier = earlierIn(one);
    const at = earlier.findIndex(isKept);
    if (at < 0 && index > last) return one;
    const others = rows.filter((task) => !isKept(task));
    if (at < 0) return { group, rows: others };
    const place = placeBehind(earlier.slice(0, at), others, (task) => task.id);
    return { group, rows: others.toSpliced(place, 0, now ?? { ...earlier[at]!, ...changes }) };
  });
}

const NONE: readonly Kept[] = [];

/** The groups with the rows that each shows: its own tasks, and those that the hand is still on. */
export function useKeptRows<Of extends Group>(groups: Of[]): Shown<Of>[] {
  const now = useSyncExternalStore(
    watch,
    () => kept,
    () => NONE,
  );
  // What was shown when each was changed, by its id.
  const [before, setBefore] = useState<ReadonlyMap<number, Shown<Of>[]>>(new Map());
  const shown = useMemo(
    () =>
      now.reduce(
        (all, one) => withKept(all, before.get(one.id) ?? all, one),
        groups.map((group): Shown<Of> => ({ group, rows: group.tasks })),
      ),
    [groups, now, before],
  );
  if (now.length !== before.size || now.some(({ id }) => !before.has(id)))
    setBefore(new Map(now.map(({ id }) => [id, before.get(id) ?? shown])));

  const latest = now.at(-1);
  const placeOf = (tasks: Task[]) =>
    tasks
      .filter(({ id }) => id === latest?.id || !now.some((one) => one.id === id))
      .findIndex(({ id }) => id === latest?.id);
  const hasLeft = !!latest && shown.some(({ group, rows }) => placeOf(rows) !== placeOf(group.tasks));
  useLayoutEffect(() => {
    // Some finished tasks stay where they are. Who presses the key again means the next one all the same.
    if (latest && (hasLeft || latest.changes.status === "done")) goOnToNext(latest);
  }, [hasLeft, latest]);
  return shown;
}
