import { dayDiff } from "../../../server/domain/dates.ts";
import { projectColor } from "../../../server/domain/palette.ts";
import type {
  DrawnTask,
  ProjectSum,
  Run,
  Runs,
  Span,
  Spans,
  TaskSpan,
} from "../../../server/domain/spans.ts";
import type { Translator } from "../../../server/domain/translate.ts";
import type { Area, Project } from "../../../server/domain/types.ts";
import { areaColor, type Places } from "../task-look.ts";

/* The rows under the axis: the user's time, then each area with its projects and tasks. */

/** Its top and its height. */
type Row<Kind extends string> = { kind: Kind; id: string; y: number; h: number };

export type AreaRow = Row<"area"> & { areaId: string; name: string; area: Area | null; open: boolean };

export type ProjectRow = Row<"proj"> &
  Pick<ProjectSum, "done" | "total" | "started"> & {
    project: Project;
    color: string;
    open: boolean;
    span: Span | null;
  };

export type TaskRow = Row<"task"> & {
  task: DrawnTask;
  color: string;
  /** It stands under its project. */
  nested: boolean;
  span: TaskSpan;
  sessions: readonly Run[];
};

export type TimelineRow = Row<"cap"> | AreaRow | ProjectRow | TaskRow;

const HEIGHTS = { cap: 40, area: 30, proj: 32, task: 28 };

type Content = Places & {
  from: string;
  /** Those with a row. */
  tasks: readonly DrawnTask[];
  sessions: Runs;
  spans: Spans;
  sums: ReadonlyMap<string, ProjectSum>;
};

/** Whether the user opened or closed a group, by the id of its row. */
export type Folding = ReadonlyMap<string, boolean>;

export function timelineRows(
  { areas, projects, tasks, sessions, spans, sums, from }: Content,
  folding: Folding,
  t: Translator,
): { rows: TimelineRow[]; height: number } {
  const rows: TimelineRow[] = [];
  let height = 0;
  const place = <Kind extends keyof typeof HEIGHTS>(kind: Kind, id: string) => {
    const row = { kind, id, y: height, h: HEIGHTS[kind] };
    height += row.h;
    return row;
  };
  const addTasks = (shown: DrawnTask[], color: string, nested: boolean) => {
    for (const task of shown) {
      const row = place("task", `t${task.id}`);
      const own = sessions[task.id] ?? [];
      rows.push({ ...row, task, color, nested, span: spans[task.id]!, sessions: own });
    }
  };

  const areaIds = new Set(areas.map(({ id }) => id));
  const projectIds = new Set(projects.map(({ id }) => id));
  // What belongs to an area that is gone belongs to the inbox.
  const areaOf = ({ areaId }: Project | DrawnTask) => (areaId && areaIds.has(areaId) ? areaId : "");
  const isLoose = ({ projectId }: DrawnTask) => !projectId || !projectIds.has(projectId);
  const byStart = (one: DrawnTask, other: DrawnTask) =>
    spans[one.id]!.s - spans[other.id]!.s || one.id - other.id;
  const byOrder = (one: DrawnTask, other: DrawnTask) =>
    one.sortOrder - other.sortOrder || byStart(one, other);

  const projectsOf = Map.groupBy(projects, areaOf);
  const looseOf = Map.groupBy(tasks.filter(isLoose), areaOf);
  const tasksOf = Map.groupBy(tasks, ({ projectId }) => projectId);

  rows.push(place("cap", "cap"));
  for (const area of [...areas, null]) {
    const areaId = area?.id ?? "";
    const [own, loose] = [projectsOf.get(areaId) ?? [], looseOf.get(areaId) ?? []];
    if (!area && own.length === 0 && loose.length === 0) continue;
    const open = folding.get(`a-${areaId}`) ?? true;
    rows.push({ ...place("area", `a-${areaId}`), areaId, name: area?.name ?? t("Inbox"), area, open });
    if (!open) continue;

    for (const project of own) {
      const sum = sums.get(project.id);
      const color = projectColor(project, areas);
      const { done, total, started } = sum ?? { done: 0, total: 0, started: false };
      const open = total > 0 && (folding.get(`p-${project.id}`) ?? sum!.dated);
      const span = projectSpan(project, sum, from);
      rows.push({ ...place("proj", `p-${project.id}`), project, color, done, total, started, open, span });
      if (open) addTasks((tasksOf.get(project.id) ?? []).sort(byOrder), color, true);
    }
    addTasks(loose.sort(byStart), areaColor(areas, areaId), false);
  }
  return { rows, height };
}

/** From its own dates, and from its tasks' where it has none. */
function projectSpan({ startDate, targetDate }: Project, sum: Span | undefined, from: string): Span | null {
  const s = startDate ? dayDiff(from, startDate) : sum?.s;
  const e = targetDate ? dayDiff(from, targetDate) + 1 : sum?.e;
  return s !== undefined && e !== undefined && e > s ? { s, e } : null;
}
