import { isOpenTask, taskCounts, type UsageCounts } from "../../domain/counts.ts";
import { dateOnly, todayStr } from "../../domain/dates.ts";
import { taskHref } from "../../domain/tasks.ts";
import type { ApprovalItem, Area, Project, Task, TaskStatus } from "../../domain/types.ts";
import { approvalItems } from "../../sessions/approvals.ts";
import { store } from "../../store/facade.ts";
import { pagePlan } from "./page-plan.ts";

export type SidebarCounts = { inbox: number; today: number; sessions: number };

/** What the frame around every page draws. The palette's tasks come by themselves, when it opens. */
export type ShellData = {
  areas: Area[];
  projects: Project[];
  counts: SidebarCounts;
  usage: UsageCounts;
  /** What waits for the user's leave on this computer. */
  approvals: ApprovalItem[];
};

export async function shellData(): Promise<ShellData> {
  const [areas, projects, tasks, finished] = await Promise.all([
    pagePlan.areas(),
    pagePlan.projects(),
    pagePlan.tasks(),
    store.listSessions({ status: ["finished"] }),
  ]);
  const today = todayStr();
  const open = tasks.filter(isOpenTask);
  const isForToday = ({ dueDate, plannedDate }: Task) =>
    plannedDate === today || (dueDate !== null && dateOnly(dueDate) <= today);
  return {
    areas,
    projects,
    counts: {
      inbox: open.filter(({ areaId, projectId }) => !areaId && !projectId).length,
      today: open.filter(isForToday).length,
      sessions: finished.length,
    },
    usage: taskCounts(areas, projects, tasks),
    approvals: approvalItems(tasks),
  };
}

export type PaletteTask = { key: string; title: string; status: TaskStatus; href: string };

export async function paletteTasks(): Promise<PaletteTask[]> {
  const tasks = await pagePlan.tasks();
  return tasks.map((task) => ({
    key: task.key,
    title: task.title,
    status: task.status,
    href: taskHref(task),
  }));
}
