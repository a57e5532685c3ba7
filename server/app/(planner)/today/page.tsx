import { pack } from "../../../../ui/shell/packed.ts";
import { TaskList } from "../../../../ui/tasks/task-list.tsx";
import { fmtDay } from "../../../domain/date-words.ts";
import { todayStr } from "../../../domain/dates.ts";
import { store } from "../../../store/facade.ts";
import { pagePlan } from "../../data/page-plan.ts";
import { taskContext } from "../../data/task-context.ts";
import { todayGroups } from "../../data/task-lists.ts";
import { plannerGate } from "../../gate.ts";
import { getTranslation } from "../../translation.ts";

export default async function TodayPage() {
  await plannerGate();
  const today = todayStr();
  const [t, tasks, schedule] = await Promise.all([
    getTranslation(),
    pagePlan.tasks(),
    store.occurrences(today, today),
  ]);
  const groups = todayGroups(tasks, today);
  return (
    <TaskList
      icon="sun"
      title={t("Today")}
      subtitle={fmtDay(today, t.language)}
      groupedBy={t("Section")}
      data={pack({ groups, schedule, ctx: await taskContext(groups.flatMap((group) => group.tasks)) })}
      addDefaults={{ plannedToday: true }}
      empty={t("Nothing is due or planned for today")}
    />
  );
}
