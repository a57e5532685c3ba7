import { redirect } from "next/navigation";
import { AreaMark } from "../../../../../../ui/shell/icons.tsx";
import { pack } from "../../../../../../ui/shell/packed.ts";
import { TaskList } from "../../../../../../ui/tasks/task-list.tsx";
import { isOpenTask } from "../../../../../domain/counts.ts";
import { pagePlan } from "../../../../data/page-plan.ts";
import { groupByStatus, listData } from "../../../../data/task-lists.ts";
import { plannerGate } from "../../../../gate.ts";
import { getTranslation } from "../../../../translation.ts";

type Props = { params: Promise<{ id: string }> };

/** An area's tasks outside its projects. */
export default async function TodosPage({ params }: Props) {
  await plannerGate();
  const { id } = await params;
  const [t, areas, tasks] = await Promise.all([
    getTranslation(),
    pagePlan.areas(),
    pagePlan.tasksIn({ areaId: id, projectId: null }),
  ]);
  const area = areas.find((one) => one.id === id);
  if (!area) redirect("/projects");
  return (
    <TaskList
      key={`${area.id}-todos`}
      icon="check"
      mark={(area.picture || area.icon) && <AreaMark area={area} size={16} />}
      title={t("To-dos")}
      subtitle={t("{0} · {1} open", [area.name, tasks.filter(isOpenTask).length])}
      data={pack(await listData(groupByStatus(tasks)))}
      closedFrom={`/api/tasks/closed?area=${encodeURIComponent(area.id)}&project=`}
      addDefaults={{ areaId: area.id }}
      empty={t(
        "Nothing to do in {0} outside its projects. Add small things here, like replying to an email.",
        [area.name],
      )}
    />
  );
}
