import { type ComponentProps, useMemo } from "react";
import type { DrawnTask } from "../../../server/domain/spans.ts";
import type { Task } from "../../../server/domain/types.ts";
import { AlsoRead } from "../../shell/action.ts";
import { TaskDetail } from "../../tasks/task-detail.tsx";
import { useWholeTask } from "../../tasks/task-work.ts";

type OpenTaskProps = Omit<ComponentProps<typeof TaskDetail>, "task"> & {
  task: DrawnTask;
  /** The task that the address names, whole. */
  named: Task | null;
};

/** The details of the open task. The page brings only what its rows draw, so the rest is read for this task alone. */
export function OpenTask({ task: drawn, named, ...panel }: OpenTaskProps) {
  const first = named?.id === drawn.id ? named : null;
  const { task, readAgain } = useWholeTask(drawn.id, panel.ctx.version, first);
  const whole = useMemo(() => task && { ...task, ...drawn }, [task, drawn]);
  return (
    whole && (
      <AlsoRead value={readAgain}>
        <TaskDetail task={whole} {...panel} />
      </AlsoRead>
    )
  );
}
