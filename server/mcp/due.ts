import { isOpenTask } from "../domain/counts.ts";
import { dateOnly } from "../domain/dates.ts";
import type { Task } from "../domain/types.ts";

export const isDueOn = ({ dueDate }: Task, day: string) => dueDate !== null && dateOnly(dueDate) === day;

export const isOverdue = (task: Task, today: string) =>
  isOpenTask(task) && task.dueDate !== null && dateOnly(task.dueDate) < today;
