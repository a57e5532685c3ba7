import type { TaskContext, TaskWork } from "../../server/app/data/task-context.ts";
import type { Task } from "../../server/domain/types.ts";
import type { useAction } from "../shell/action.ts";

/** What each part of the panel is given. */
export type PartProps = {
  task: Task;
  ctx: TaskContext;
  work: TaskWork;
  /** One runner for the whole panel: what it waits for disables what mustn't be pressed meanwhile. */
  action: ReturnType<typeof useAction>;
};
