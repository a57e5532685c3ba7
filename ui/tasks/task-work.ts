import { useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import type { TaskWork } from "../../server/app/data/task-context.ts";
import type { ActionResult, Task } from "../../server/domain/types.ts";
import { NO_USE } from "../../server/domain/usage.ts";
import { useAction } from "../shell/action.ts";
import { lookUps, untilAnswered, useFound } from "../shell/look-ups.ts";

/* What agents did on the open task. */

/** `task` is missing as long as nobody has looked. */
export type KnownWork = Omit<TaskWork, "task"> & { task?: TaskWork["task"] };

const NONE: KnownWork = {
  session: null,
  events: [],
  reports: [],
  pending: [],
  agentUse: NO_USE,
  elsewhere: false,
  computer: null,
  changesOk: false,
  changesVia: null,
  untaken: null,
  asksTrust: false,
};

const works = lookUps<number, TaskWork>((taskId) => `/api/tasks/${taskId}/work`);

export const lookUpWork = works.lookUp;

export const useTaskWork = (taskId: number, version: number): KnownWork =>
  useFound(works, taskId, version) ?? NONE;

/**
 * The whole task, for a page that lists no more of each than it draws. Null until it is there, unless the page knows
 * it at first; `readAgain` settles once the newest shows.
 */
export function useWholeTask(taskId: number, version: number, first: Task | null) {
  const [task, setTask] = useState(() => works.known(taskId)?.task ?? first);
  // Answers may come in another order than they were asked for: an earlier one doesn't replace a later.
  const reads = useRef({ asked: 0, shown: 0 });
  const read = useCallback(
    async (version: number) => {
      const place = ++reads.current.asked;
      const work = await works.lookUp(taskId, version);
      if (work?.task && place > reads.current.shown) {
        reads.current.shown = place;
        setTask(work.task);
      }
      return work;
    },
    [taskId],
  );
  useEffect(() => untilAnswered(() => read(version)), [read, version]);
  const lastRead = useRef<Promise<unknown>>(undefined);
  const readAgain = useCallback(() => {
    const before = lastRead.current;
    // No version equals it, so that no earlier answer will do. What was saved last is what shows until all is read.
    lastRead.current = read(Number.NaN).then(() => before);
    return lastRead.current;
  }, [read]);
  return { task, readAgain };
}

export type SessionAction = ReturnType<typeof useSessionAction>;

/**
 * Runs what the user does with the task's session, one thing at a time. It has a runner of its own: a click on
 * "Start" ends the writing of a description, whose saving must not disable the button under the pointer.
 */
export function useSessionAction(work: KnownWork) {
  const { pending, run } = useAction();
  const latest = useRef(work);
  useLayoutEffect(() => {
    latest.current = work;
  }, [work]);
  // The page has its new data a moment before the session is read again: a double click falls into it.
  const [changed, setChanged] = useState<KnownWork | null>(null);
  const busy = pending || changed === work;
  return {
    busy,
    run(operation: () => Promise<ActionResult>) {
      if (busy) return;
      run(async () => {
        const answer = await operation();
        // The run sheet has it now.
        if (answer.ok && !answer.remote) setChanged(latest.current);
        return answer;
      });
    },
  };
}
