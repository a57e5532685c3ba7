import { pack } from "../../../../ui/shell/packed.ts";
import { UpcomingView } from "../../../../ui/views/upcoming/upcoming-view.tsx";
import { isOpenTask } from "../../../domain/counts.ts";
import { addDaysStr, dateOnly, todayStr } from "../../../domain/dates.ts";
import { projectTargets } from "../../../domain/project-targets.ts";
import { DAYS_AHEAD } from "../../../domain/upcoming.ts";
import { store } from "../../../store/facade.ts";
import { pagePlan } from "../../data/page-plan.ts";
import { taskContext } from "../../data/task-context.ts";
import { plannerGate } from "../../gate.ts";
import { type Query, textOf } from "../../query.ts";

export default async function UpcomingPage({ searchParams }: { searchParams: Query<"task"> }) {
  await plannerGate();
  const today = todayStr();
  const [first, last] = [addDaysStr(today, 1), addDaysStr(today, DAYS_AHEAD)];
  const [query, all, events, projects] = await Promise.all([
    searchParams,
    pagePlan.tasks(),
    store.occurrences(first, last),
    pagePlan.projects(),
  ]);
  const isAhead = (date: string | null) => date !== null && dateOnly(date) >= first && dateOnly(date) <= last;
  const tasks = all.filter(
    (task) => isOpenTask(task) && (isAhead(task.dueDate) || isAhead(task.plannedDate)),
  );
  const targets = projectTargets(projects, all, today);
  return (
    <UpcomingView
      initialKey={textOf(query.task)}
      data={pack({ today, tasks, events, targets, ctx: await taskContext(tasks) })}
    />
  );
}
