import type { TaskWork } from "../../server/app/data/task-context.ts";
import { NO_USE } from "../../server/domain/usage.ts";
import { lookUps, useFound } from "../shell/look-ups.ts";

/* What agents did on the open task. */

/** `task` is missing as long as nobody has looked. */
export type KnownWork = Omit<TaskWork, "task"> & { task?: TaskWork["task"] };

const NONE: KnownWork = { session: null, events: [], reports: [], pending: [], agentUse: NO_USE };

const works = lookUps<number, TaskWork>((taskId) => `/api/tasks/${taskId}/work`);

export const lookUpWork = works.lookUp;

export const useTaskWork = (taskId: number, version: number): KnownWork =>
  useFound(works, taskId, version) ?? NONE;
