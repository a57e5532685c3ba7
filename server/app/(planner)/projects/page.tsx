import { ProjectsView } from "../../../../ui/views/projects/projects-view.tsx";
import { taskCounts } from "../../../domain/counts.ts";
import { todayStr } from "../../../domain/dates.ts";
import { store } from "../../../store/facade.ts";
import { plannerGate } from "../../gate.ts";

export default async function ProjectsPage() {
  await plannerGate();
  const [areas, projects, tasks] = await Promise.all([
    store.listAreas(),
    store.listProjects(),
    store.listTasks(),
  ]);
  return (
    <ProjectsView {...{ areas, projects }} usage={taskCounts(areas, projects, tasks)} today={todayStr()} />
  );
}
