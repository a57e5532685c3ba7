import { pack } from "../../../../ui/shell/packed.ts";
import { TaskList } from "../../../../ui/tasks/task-list.tsx";
import { isOpenTask } from "../../../domain/counts.ts";
import { pagePlan } from "../../data/page-plan.ts";
import { taskContext } from "../../data/task-context.ts";
import { groupByStatus } from "../../data/task-lists.ts";
import { plannerGate } from "../../gate.ts";
import { getTranslation } from "../../translation.ts";

type Props = { searchParams: Promise<{ task?: string | string[] }> };

export default async function InboxPage({ searchParams }: Props) {
  await plannerGate();
  const { task: linked } = await searchParams;
  const [t, all] = await Promise.all([getTranslation(), pagePlan.tasksIn({ areaId: null, projectId: null })]);
  // A link may lead to a finished task.
  const tasks = all.filter((task) => isOpenTask(task) || task.key === linked);
  return (
    <TaskList
      icon="inbox"
      title={t("Inbox")}
      subtitle={t("Tasks without an area or project")}
      data={pack({ groups: groupByStatus(tasks), ctx: await taskContext(tasks) })}
      empty={t("Your inbox is clear")}
    />
  );
}
