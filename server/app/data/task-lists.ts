import type { TaskGroup } from "../../../ui/tasks/task-groups.ts";
import type { ListData } from "../../../ui/tasks/task-list.tsx";
import { isOpenTask } from "../../domain/counts.ts";
import { dateOnly } from "../../domain/dates.ts";
import { STATUS_LABEL, urgencyOf } from "../../domain/tasks.ts";
import { byText } from "../../domain/text.ts";
import type { Project, Task, TaskStatus } from "../../domain/types.ts";
import { taskContext } from "./task-context.ts";

/* Which tasks the list pages show, and under which heads. */

const doneLast = (one: Task, other: Task) => Number(one.status === "done") - Number(other.status === "done");

/** Open tasks first, then the most urgent, then the earliest due: one without a due date comes before others. */
function byUrgency(one: Task, other: Task): number {
  return (
    doneLast(one, other) ||
    urgencyOf(one) - urgencyOf(other) ||
    byText(one.dueDate ?? "", other.dueDate ?? "")
  );
}

/** What waits for the user first. */
const STATUS_ORDER: TaskStatus[] = ["review", "progress", "todo", "backlog", "done", "canceled"];

export function groupByStatus(tasks: readonly Task[]): TaskGroup[] {
  const groups = Map.groupBy(tasks, ({ status }) => status);
  return STATUS_ORDER.filter((status) => groups.has(status)).map((status) => ({
    id: status,
    name: STATUS_LABEL[status],
    tasks: groups
      .get(status)!
      .sort((one, other) => urgencyOf(one) - urgencyOf(other) || one.sortOrder - other.sortOrder),
    ...(status !== "done" && status !== "canceled" && { add: { status } }),
  }));
}

/** A page is read again every few seconds: many closed tasks come only once somebody looks at them. */
const CLOSED_SENT = 100;

/** What a list of these groups draws. */
export async function listData(all: TaskGroup[]): Promise<ListData> {
  const groups = withoutClosed(all);
  return { groups, ctx: await taskContext(groups.flatMap(({ tasks }) => tasks)) };
}

/** The groups without their closed tasks, if those are many. */
function withoutClosed(groups: TaskGroup[]): TaskGroup[] {
  const isClosed = ({ id }: TaskGroup) => id === "done" || id === "canceled";
  const closed = groups.filter(isClosed).reduce((count, { tasks }) => count + tasks.length, 0);
  if (closed <= CLOSED_SENT) return groups;
  return groups.map((group) => (isClosed(group) ? { ...group, tasks: [], held: group.tasks.length } : group));
}

/** What matters today, each task once. One that was due and is done stays until the day ends. */
export function todayGroups(tasks: readonly Task[], today: string): TaskGroup[] {
  const overdue: Task[] = [];
  const due: Task[] = [];
  const planned: Task[] = [];
  for (const task of tasks) {
    const day = task.dueDate && dateOnly(task.dueDate);
    if (isOpenTask(task)) {
      if (day && day < today) overdue.push(task);
      else if (day === today) due.push(task);
      else if (task.plannedDate === today) planned.push(task);
    } else if (day === today && task.completedAt && dateOnly(task.completedAt) === today) due.push(task);
  }
  const add = { plannedDate: today };
  const groups: TaskGroup[] = [
    {
      id: "overdue",
      name: "Overdue",
      tone: "danger",
      tasks: overdue.sort((one, other) => byText(one.dueDate!, other.dueDate!)),
    },
    { id: "due", name: "Due today", tasks: due.sort(byUrgency), add },
    { id: "planned", name: "Planned for today", tasks: planned.sort(byUrgency), add },
  ];
  return groups.filter((group) => group.tasks.length > 0);
}

/** What is about a project without being part of it. */
export function relatedGroup(areaTasks: readonly Task[], project: Project): TaskGroup {
  const tasks = areaTasks
    .filter((task) => task.relatedProjectId === project.id && !task.projectId && task.status !== "canceled")
    .sort((one, other) => doneLast(one, other) || one.sortOrder - other.sortOrder);
  return {
    id: "related",
    name: "Related",
    tasks,
    folded: tasks.every(({ status }) => status === "done"),
    add: { projectId: null, areaId: project.areaId, relatedProjectId: project.id },
  };
}
