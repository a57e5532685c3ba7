import Link from "next/link";
import { redirect } from "next/navigation";
import { ProjectFolderChip } from "../../../../../ui/sessions/project-folder-chip.tsx";
import { Icon } from "../../../../../ui/shell/icons.tsx";
import { pack } from "../../../../../ui/shell/packed.ts";
import { TaskList } from "../../../../../ui/tasks/task-list.tsx";
import { fmtShort } from "../../../../domain/date-words.ts";
import { addUse, agentUseShort, hasUse, NO_USE, sessionUse } from "../../../../domain/usage.ts";
import { pagePlan } from "../../../data/page-plan.ts";
import { groupByStatus, listData, relatedGroup } from "../../../data/task-lists.ts";
import { plannerGate } from "../../../gate.ts";
import { getTranslation } from "../../../translation.ts";
import { RepoLink } from "../../repo-link.tsx";

type Props = { params: Promise<{ id: string }> };

export default async function ProjectPage({ params }: Props) {
  await plannerGate();
  const { id: asked } = await params;
  const project = (await pagePlan.projects()).find(({ id }) => id === asked);
  if (!project) redirect("/projects");
  const [t, areas, tasks, areaTasks, sessions] = await Promise.all([
    getTranslation(),
    pagePlan.areas(),
    pagePlan.tasksIn({ projectId: project.id }),
    pagePlan.tasksIn({ areaId: project.areaId }),
    pagePlan.sessions(),
  ]);
  const area = areas.find(({ id }) => id === project.areaId);
  const related = relatedGroup(areaTasks, project);
  const groups = [...groupByStatus(tasks), related].filter((group) => group.tasks.length > 0);
  const shown = [...tasks, ...related.tasks];
  const ids = new Set(shown.map((task) => task.id));
  const use = sessions
    .filter(({ taskId }) => ids.has(taskId))
    .map(sessionUse)
    .reduce(addUse, NO_USE);
  const facts = [
    project.targetDate && t("target {0}", [fmtShort(project.targetDate, t.language)]),
    hasUse(use) && agentUseShort(use, t.language),
  ]
    .filter(Boolean)
    .join(" · ");
  return (
    <TaskList
      key={project.id}
      icon="layers"
      title={project.name}
      subtitle={
        <>
          {area && <span className={facts && "wide"}>{facts ? `${area.name} · ` : area.name}</span>}
          {facts}
        </>
      }
      data={pack(await listData(groups))}
      closedFrom={`/api/tasks/closed?project=${encodeURIComponent(project.id)}`}
      addDefaults={{ projectId: project.id }}
      headerRight={
        <>
          <ProjectFolderChip project={project} areaFolder={area?.folder ?? null} />
          <RepoLink repo={project.repo ?? area?.repo ?? null} />
          <Link
            prefetch={false}
            className="btn ghost"
            href={`/roadmap?p=${project.id}`}
            aria-label={t("Roadmap")}
          >
            <Icon name="roadmap" size={13} />
            <span className="wide">{t("Roadmap")}</span>
          </Link>
        </>
      }
      empty={t("No tasks in {0} yet", [project.name])}
    />
  );
}
