import { fmtShort } from "../../../server/domain/date-words.ts";
import type { ProjectStats } from "../../../server/domain/project-targets.ts";
import type { Project } from "../../../server/domain/types.ts";
import { Icon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { Button, Kbd } from "../../shell/ui.tsx";
import { openAdd } from "../../tasks/open.ts";
import { followersOf } from "./chaining.ts";
import { ProjectLink } from "./parts.tsx";

type Props = {
  project: Project;
  projects: readonly Project[];
  stats: Record<string, ProjectStats>;
  isEmpty: boolean;
};

/** What stands under a project's tasks: how to add the first, and the projects that start once it is done. */
export function AfterTasks({ project, projects, stats, isEmpty }: Props) {
  const t = useTranslation();
  return (
    <>
      {isEmpty && (
        <div className="grid justify-items-center gap-2 px-inset py-8 text-center text-mut">
          <p>{t("No tasks in {0} yet", [project.name])}</p>
          <p className="text-mut2 max-md:hidden">
            {t("Press")} <Kbd>C</Kbd> {t("anywhere to add a task.")}
          </p>
          <Button
            className="md:hidden"
            onClick={() => openAdd({ projectId: project.id, areaId: project.areaId })}
          >
            <Icon name="plus" size={14} />
            {t("Add a task")}
          </Button>
        </div>
      )}
      {followersOf(projects, project.id).map(({ id, name, startDate }) => {
        const total = stats[id]?.total ?? 0;
        const tasks = total > 0 ? t.count(total, "task") : t("no tasks yet");
        return (
          <div key={id} className="px-4 pt-4 last:pb-4">
            <ProjectLink
              projectId={id}
              className="flex flex-wrap items-center gap-x-2 gap-y-0.5 rounded-control border border-line2 border-dashed px-3 py-2 text-caption text-mut hover:bg-hover hover:text-fg2"
            >
              <Icon name="arrowRight" size={14} />
              <span className="min-w-40 flex-1">
                {t("Then {0}, {1}, once {2} is done", [name, tasks, project.name])}
              </span>
              {startDate && (
                <span className="ml-auto">{t("Est. {0}", [fmtShort(startDate, t.language)])}</span>
              )}
            </ProjectLink>
          </div>
        );
      })}
    </>
  );
}
