import { startTransition, useEffect, useState } from "react";
import type { TaskWork } from "../../server/app/data/task-context.ts";
import { NO_USE } from "../../server/domain/usage.ts";

/* What agents did on the open task. Pages don't bring it along: it would outweigh them. */

/** `task` is missing as long as nobody has looked. */
export type KnownWork = Omit<TaskWork, "task"> & { task?: TaskWork["task"] };

const NONE: KnownWork = { session: null, events: [], reports: [], pending: [], agentUse: NO_USE };

type LookUp = { taskId: number; version: number; work?: TaskWork; answer: Promise<TaskWork | null> };

let last: LookUp | undefined;

/** The press on a task's title asks already, so that its panel opens complete. */
export function lookUpWork(taskId: number, version: number): Promise<TaskWork | null> {
  if (last?.taskId === taskId && last.version === version) return last.answer;
  const lookUp: LookUp = { taskId, version, answer: fetchWork(taskId) };
  last = lookUp;
  lookUp.answer.then((work) => {
    if (work) lookUp.work = work;
    else if (last === lookUp) last = undefined;
  });
  return lookUp.answer;
}

/** Null when the server doesn't answer. */
async function fetchWork(taskId: number): Promise<TaskWork | null> {
  const response = await fetch(`/api/tasks/${taskId}/work`).catch(() => null);
  return response?.ok ? response.json() : null;
}

/** Read again with every version of the plan. Until the answer is there, the one before holds. */
export function useTaskWork(taskId: number, version: number): KnownWork {
  const [work, setWork] = useState<KnownWork>(() => (last?.taskId === taskId && last.work) || NONE);
  useEffect(() => {
    let current = true;
    lookUpWork(taskId, version).then((found) => {
      if (current && found) startTransition(() => setWork(found));
    });
    return () => {
      current = false;
    };
  }, [taskId, version]);
  return work;
}
