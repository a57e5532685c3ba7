import { fmtShort } from "../../../server/domain/date-words.ts";
import { dateOnly, dayDiff } from "../../../server/domain/dates.ts";
import { projectColor } from "../../../server/domain/palette.ts";
import type { ProjectStats } from "../../../server/domain/project-targets.ts";
import type { Translator } from "../../../server/domain/translate.ts";
import type { Project } from "../../../server/domain/types.ts";
import type { Places } from "../task-look.ts";

/* Where projects lie on the roadmap's axis, in days from its first. */

type Axis = { from: string; days: number; now: string };

/** The day on which a project begins, and the one after its last. */
export type Span = { start: number; end: number };

/** A project on the axis. */
export type Placement = {
  project: Project;
  color: string;
  stats: ProjectStats;
  /** Null without any date. */
  span: Span | null;
  /** It is still to begin, and nothing of it has been done. */
  waiting: boolean;
  /** What it starts after. */
  after: Project | null;
};

const NO_STATS: ProjectStats = { done: 0, total: 0, started: false };

export function placeProjects(
  { areas, projects }: Places,
  stats: Record<string, ProjectStats>,
  { from, days, now }: Axis,
): Placement[] {
  const today = dateOnly(now);
  const byId = new Map(projects.map((project) => [project.id, project]));
  return projects.map((project) => {
    const { id, startDate, afterProjectId } = project;
    const own = stats[id] ?? NO_STATS;
    return {
      project,
      color: projectColor(project, areas),
      stats: own,
      span: spanOf(project, from, days, dayDiff(from, today)),
      waiting: !own.started && startDate !== null && startDate > today,
      after: byId.get(afterProjectId ?? "") ?? null,
    };
  });
}

function spanOf({ startDate, targetDate }: Project, from: string, days: number, today: number): Span | null {
  const start = startDate ? dayDiff(from, startDate) : null;
  const end = targetDate ? dayDiff(from, targetDate) + 1 : null;
  if (end === null) return start === null ? null : { start, end: Math.max(start + 1, days) };
  return { start: start ?? Math.min(end - 1, today), end };
}

/** How far a project is, or when it begins. */
export function progressOf({ project, stats, waiting, after }: Placement, t: Translator): string {
  const { done, total } = stats;
  if (waiting && after) return t("Starts after {0}", [after.name]);
  if (waiting) return t("Starts {0}", [fmtShort(project.startDate!, t.language)]);
  if (total === 0) return t("No tasks yet");
  return total === 1 ? t("{0} of 1 task", [done]) : t("{0} of {1} tasks", [done, total]);
}

/** In percent. */
export const doneShare = ({ done, total }: ProjectStats) => (total === 0 ? 0 : (100 * done) / total);

/** What stands at an end of the axis in place of a bar, when that doesn't touch it. */
export function noteOf({ project, span }: Placement, days: number, t: Translator) {
  if (!span) return { side: "left", text: t("No dates yet") } as const;
  if (span.end <= 0) return { side: "left", text: `‹ ${fmtShort(project.targetDate!, t.language)}` } as const;
  if (span.start < days) return null;
  return { side: "right", text: `${fmtShort(project.startDate!, t.language)} ›` } as const;
}

/** Whether the day after the target lies on the axis, where its diamond stands. */
export const showsTarget = ({ project, span }: Placement, days: number) =>
  project.targetDate !== null && span !== null && span.end >= 0 && span.end <= days;
