import { pack } from "../../../../ui/shell/packed.ts";
import { MonthView } from "../../../../ui/views/month/month-view.tsx";
import { parseLocal, toDateTimeStr } from "../../../domain/dates.ts";
import { store } from "../../../store/facade.ts";
import { monthDays, monthLinks, monthOf, monthSummary, monthTasks } from "../../data/month.ts";
import { pagePlan } from "../../data/page-plan.ts";
import { taskContext } from "../../data/task-context.ts";
import { plannerGate } from "../../gate.ts";
import { type Query, textOf } from "../../query.ts";
import { getTranslation } from "../../translation.ts";

export default async function MonthPage({ searchParams }: { searchParams: Query<"m" | "task"> }) {
  await plannerGate();
  const query = await searchParams;
  const now = toDateTimeStr(new Date());
  const thisMonth = now.slice(0, 7);
  const month = monthOf(textOf(query.m)) ?? thisMonth;
  const days = monthDays(month);

  const [t, tasks, events] = await Promise.all([
    getTranslation(),
    pagePlan.tasks(),
    store.occurrences(days[0]!, days.at(-1)!),
  ]);
  const shown = monthTasks(tasks, days);
  return (
    <MonthView
      initialKey={textOf(query.task)}
      data={pack({
        title: t.date(parseLocal(`${month}-01`), "MMMM yyyy"),
        month,
        days,
        events,
        ...shown,
        ctx: await taskContext([...shown.tasks, ...shown.undated]),
        summary: monthSummary(tasks, month, now.slice(0, 10), t),
        nav: monthLinks(month, month === thisMonth),
      })}
    />
  );
}
