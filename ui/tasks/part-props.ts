import type { ReactNode } from "react";
import type { TaskContext } from "../../server/app/data/task-context.ts";
import type { SessionReport, Task } from "../../server/domain/types.ts";
import type { useAction } from "../shell/action.ts";
import type { KnownWork, SessionAction } from "./task-work.ts";

/** What each part of the panel is given. */
export type PartProps = {
  task: Task;
  ctx: TaskContext;
  work: KnownWork;
  /** The shown one of the task's reports, and what leads to the others. */
  report: SessionReport | undefined;
  pager: ReactNode;
  /** One runner for all fields: what it waits for disables what mustn't be pressed meanwhile. */
  action: ReturnType<typeof useAction>;
  sessionAction: SessionAction;
};
