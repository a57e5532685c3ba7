import { redirect } from "next/navigation";
import { AreaMark } from "../../../../../ui/shell/icons.tsx";
import { pack } from "../../../../../ui/shell/packed.ts";
import { TaskList } from "../../../../../ui/tasks/task-list.tsx";
import { isOpenTask } from "../../../../domain/counts.ts";
import { pagePlan } from "../../../data/page-plan.ts";
import { groupByStatus, listData } from "../../../data/task-lists.ts";
import { plannerGate } from "../../../gate.ts";
import { getTranslation } from "../../../translation.ts";
import { RepoLink } from "../../repo-link.tsx";

type Props = { params: Promise<{ id: string }> };

export default async function AreaPage({ params }: Props) {
  await plannerGate();
  const { id } = await params;
  const [t, areas, tasks] = await Promise.all([
    getTranslation(),
    pagePlan.areas(),
    pagePlan.tasksIn({ areaId: id }),
  ]);
  const area = areas.find((one) => one.id === id);
  if (!area) redirect("/projects");
  return (
    <TaskList
      key={area.id}
      icon="layers"
      mark={(area.picture || area.icon) && <AreaMark area={area} size={16} />}
      title={area.name}
      subtitle={t("{0} · {1} open", [area.key, tasks.filter(isOpenTask).length])}
      data={pack(await listData(groupByStatus(tasks)))}
      closedFrom={`/api/tasks/closed?area=${encodeURIComponent(area.id)}`}
      addDefaults={{ areaId: area.id }}
      headerRight={<RepoLink repo={area.repo} />}
      empty={t("No tasks in {0} yet", [area.name])}
      areaDetails={area}
    />
  );
}
