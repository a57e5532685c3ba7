import { ProjectsView } from "../../../../ui/views/projects/projects-view.tsx";
import { taskCounts } from "../../../domain/counts.ts";
import { todayStr } from "../../../domain/dates.ts";
import { pagePlan } from "../../data/page-plan.ts";
import { plannerGate } from "../../gate.ts";

export default async function ProjectsPage() {
  await plannerGate();
  const [areas, projects, tasks] = await Promise.all([
    pagePlan.areas(),
    pagePlan.projects(),
    pagePlan.tasks(),
  ]);
  return (
    <ProjectsView {...{ areas, projects }} usage={taskCounts(areas, projects, tasks)} today={todayStr()} />
  );
}
