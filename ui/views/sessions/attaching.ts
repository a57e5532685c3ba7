import type { AttachableTask } from "../../../server/app/data/sessions.ts";

const MOST = 60;

/**
 * The tasks that a session from outside can be attached to: the one whose key was typed, then those of its project.
 * `query` is in lower case. A session that still goes on can't join another.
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
  const rank = (task: AttachableTask) => {
    if (task.key.toLowerCase() === query) return 0;
    return projectId !== null && task.projectId === projectId ? 1 : 2;
  };
  return matching.toSorted((one, other) => rank(one) - rank(other)).slice(0, MOST);
}
