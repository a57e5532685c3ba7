import type { TaskContext } from "../../server/app/data/task-context.ts";
import { dateOnly, timeOf } from "../../server/domain/dates.ts";
import { projectColor } from "../../server/domain/palette.ts";
import type { Agent, Area, Task } from "../../server/domain/types.ts";

/* How the views that show time name and colour things. */

/** What tasks can belong to. */
export type Places = Pick<TaskContext, "areas" | "projects">;

/** Muted for what has no area, or one that is gone. */
export const areaColor = (areas: readonly Area[], areaId: string | null | undefined): string =>
  areas.find(({ id }) => id === areaId)?.color ?? "var(--mut2)";

export function taskColor(
  { projectId, areaId }: Pick<Task, "projectId" | "areaId">,
  { areas, projects }: Places,
): string {
  const project = projects.find(({ id }) => id === projectId);
  return project ? projectColor(project, areas) : areaColor(areas, areaId);
}

export const taskName = ({ key, title }: Pick<Task, "key" | "title">) => `${key} ${title}`;

export const taskAgent = ({ agent }: Pick<Task, "agent">): Agent | null => (agent === "human" ? null : agent);

/** A due date without a time lasts until its day is over. */
export const isOverdue = (due: string, now: string): boolean => due < (timeOf(due) ? now : dateOnly(now));

/** A colour over the ground of what it fills. */
export const fill = (color: string) => `linear-gradient(${color}, ${color})`;

/** So much of a colour, see-through. */
export const tint = (color: string, percent: number) =>
  `color-mix(in srgb, ${color} ${percent}%, transparent)`;
