import { pack } from "../../../../../ui/shell/packed.ts";
import { WeekView } from "../../../../../ui/views/week/week-view.tsx";
import { toDateStr } from "../../../../domain/dates.ts";
import { planWeek } from "../../../../plan/planning.ts";
import { store } from "../../../../store/facade.ts";
import { pagePlan } from "../../../data/page-plan.ts";
import { dayOf } from "../../../data/planning-pages.ts";
import { taskContext } from "../../../data/task-context.ts";
import { sessionRuns, weekLinks, weekOf, weekSubtitle, weekTasks } from "../../../data/week.ts";
import { plannerGate } from "../../../gate.ts";
import { type Query, textOf } from "../../../query.ts";
import { getTranslation } from "../../../translation.ts";

export default async function WeekPage({ searchParams }: { searchParams: Query<"w" | "task"> }) {
  await plannerGate();
  const query = await searchParams;
  const now = new Date();
  const today = toDateStr(now);
  const asked = dayOf(query.w);
  // A day that doesn't exist is none.
  const days = weekOf(asked === query.w && asked ? asked : today);
  const [start, end] = [days[0]!, days[6]!];
  const current = days.includes(today);

  const [t, tasks, sessions, rules, events] = await Promise.all([
    getTranslation(),
    pagePlan.tasks(),
    pagePlan.runs(),
    store.getSettings(),
    store.occurrences(start, end),
  ]);
  const plan = await planWeek({ start, end, now, tasks, sessions, settings: rules });
  const runs = sessionRuns(sessions, tasks, days);
  const shown = weekTasks(tasks, plan, runs, days, today);
  return (
    <WeekView
      initialKey={textOf(query.task)}
      data={pack({
        days,
        subtitle: weekSubtitle(days, t),
        current,
        events,
        plan,
        runs,
        ...shown,
        rules,
        ctx: await taskContext(shown.tasks),
        nav: weekLinks(days, current),
      })}
    />
  );
}
