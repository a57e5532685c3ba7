import type { TaskContext } from "../../server/app/data/task-context.ts";
import type { Task } from "../../server/domain/types.ts";
import type { useAction } from "../shell/action.ts";
import type { KnownWork } from "./task-work.ts";

/** What each part of the panel is given. */
export type PartProps = {
  task: Task;
  ctx: TaskContext;
  work: KnownWork;
  /** One runner for the whole panel: what it waits for disables what mustn't be pressed meanwhile. */
  action: ReturnType<typeof useAction>;
};
