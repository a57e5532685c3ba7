import { addDaysStr, toDateStr, toDateTimeStr } from "../domain/dates.ts";
import { lastAnswer } from "../domain/last-answer.ts";
import { firstReadyTask } from "../domain/next-task.ts";
import { daysToReach, planTimeBlocks } from "../domain/planner.ts";
import { type LatestSessions, statesByTask, type TaskState } from "../domain/task-states.ts";
import { type DayLoads, daysToPlan, loadsByDay } from "../domain/timeline.ts";
import type { Translator } from "../domain/translate.ts";
import type { Session, Task, TaskEdge } from "../domain/types.ts";
import { type WeekPlan, type WeekRequest, weekPlan } from "../domain/week.ts";
import { store } from "../store/facade.ts";

/** The plans that need stored records besides those that a page has at hand. */

export async function planWeek(request: Omit<WeekRequest, "events">): Promise<WeekPlan | null> {
  const today = toDateStr(request.now);
  const first = daysToReach(request.end, today) > 0 ? today : request.start;
  const events = request.end < today ? [] : await store.occurrences(first, request.end);
  return weekPlan({ ...request, events });
}

const lastLoads = lastAnswer<DayLoads>();

/** What each of the `span` days from the day `from` on holds. */
export async function dayLoads(
  tasks: Task[],
  sessions: Session[],
  from: string,
  span: number,
  now: Date = new Date(),
): Promise<DayLoads> {
  const days = daysToPlan(from, span, now);
  if (days === 0) return loadsByDay([], tasks, from, now);
  const today = toDateStr(now);
  const [settings, events] = await Promise.all([
    store.getSettings(),
    store.occurrences(today, addDaysStr(today, days)),
  ]);
  // While agents work a page is read again every few seconds, and hardly ever for something that counts here.
  const finished = sessions.filter(({ status }) => status === "finished");
  const given = [from, days, toDateTimeStr(now), JSON.stringify(settings), tasks, finished, events];
  return lastLoads(given, () => {
    const { blocks } = planTimeBlocks({ tasks, sessions: finished, settings, events, now, days });
    return loadsByDay(blocks, tasks, from, now);
  });
}

/** Of these tasks, among `all`, in the reader's language. */
export async function taskStates(
  tasks: readonly Task[],
  all: readonly Task[],
  latest: LatestSessions,
  edges: TaskEdge[],
  now: Date = new Date(),
  t?: Translator,
): Promise<Record<number, TaskState>> {
  return statesByTask(tasks, all, latest, edges, await store.heldOutcomes(), now, t);
}

/** The task of the project to work on next, or null when none is ready. */
export async function nextReadyTask(projectId: string): Promise<Task | null> {
  const [edges, tasks, held] = await Promise.all([
    store.listEdges(),
    store.listTasks(),
    store.heldOutcomes(),
  ]);
  return firstReadyTask(projectId, tasks, edges, held);
}
