import type { AttachableTask } from "../../../server/app/data/sessions.ts";

const MOST = 60;

/**
 * The tasks that a session from outside can be attached to, those of its project first. `query` is in lower case. One
 * that still goes on can't join another.
 */
export function attachChoices(
  tasks: readonly AttachableTask[],
  query: string,
  goesOn: boolean,
  projectId: string | null,
): AttachableTask[] {
  const matching = tasks.filter(
    ({ key, title, busy }) => !(goesOn && busy) && `${key}\n${title}`.toLowerCase().includes(query),
  );
  const isOwn = (task: AttachableTask) => projectId !== null && task.projectId === projectId;
  return [...matching.filter(isOwn), ...matching.filter((task) => !isOwn(task))].slice(0, MOST);
}
