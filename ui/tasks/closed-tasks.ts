import { useEffect, useState } from "react";
import type { TaskContext } from "../../server/app/data/task-context.ts";
import type { TaskGroup } from "./task-groups.ts";

type Closed = Pick<TaskContext, "sessions" | "sessionEvents"> & { groups: TaskGroup[] };

/**
 * The groups and their context with the closed tasks that the page didn't bring along, once somebody looks at them.
 * They are read again with every version of the plan; until then the ones before hold.
 */
export function useClosedTasks(
  groups: TaskGroup[],
  ctx: TaskContext,
  from: string | undefined,
  wanted: boolean,
): [TaskGroup[], TaskContext] {
  const [closed, setClosed] = useState<Closed | null>(null);
  const isHeld = groups.some(({ held }) => held !== undefined);
  const { version } = ctx;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another version has others
  useEffect(() => {
    if (!from || !wanted || !isHeld) return;
    const reading = new AbortController();
    fetch(from, { signal: reading.signal })
      .then((response) => (response.ok ? response.json() : Promise.reject()))
      .then(setClosed)
      // The next version asks again.
      .catch(() => {});
    return () => reading.abort();
  }, [from, wanted, isHeld, version]);
  if (!isHeld || !closed || !wanted) return [groups, ctx];
  // One that was opened again since they were read stands only among the open ones.
  const brought = new Set(groups.flatMap(({ tasks }) => tasks.map((task) => task.id)));
  const closedOf = (id: string) => closed.groups.find((group) => group.id === id)?.tasks ?? [];
  return [
    groups.map((group) =>
      group.held === undefined
        ? group
        : { ...group, held: undefined, tasks: closedOf(group.id).filter(({ id }) => !brought.has(id)) },
    ),
    {
      ...ctx,
      sessions: { ...closed.sessions, ...ctx.sessions },
      sessionEvents: { ...closed.sessionEvents, ...ctx.sessionEvents },
    },
  ];
}
