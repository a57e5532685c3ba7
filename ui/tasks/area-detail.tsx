import Link from "next/link";
import type { ReactNode } from "react";
import { projectColor } from "../../server/domain/palette.ts";
import type { Area, Device, Project } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { AreaWorkspace } from "../sessions/area-workspace.tsx";
import { DoerIcon } from "../sessions/doer.tsx";
import { deviceState, useExecution, useSignsOfLife } from "../sessions/execution.tsx";
import { folderName, useTavrenlyFolder } from "../sessions/folders.ts";
import { useAction } from "../shell/action.ts";
import { AreaMark, Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Button, cx, Dot, IconButton, Menu } from "../shell/ui.tsx";
import { computerNote, projectsOn, startsOn } from "./area-computers.ts";
import { openAdd } from "./open.ts";

type AreaProps = {
  area: Area;
  /** Of all areas. */
  projects: Project[];
  className?: string;
  onClose: () => void;
};

/** Where an area's work happens: its folders, its computers and their agents. */
export function AreaDetail({ area, projects: all, className, onClose }: AreaProps) {
  const t = useTranslation();
  const { devices, desktop } = useExecution();
  useSignsOfLife();
  const projects = all.filter(({ areaId }) => areaId === area.id);
  return (
    <aside className={cx("panel basis-85 max-lg:basis-75", className)} aria-label={t("Area details")}>
      <header className="panel-head">
        <AreaMark area={area} size={16} />
        <span className="truncate">{area.name}</span>
        <span className="key">{area.key}</span>
        <span className="flex-1" />
        <IconButton label={t("Close area details")} onClick={onClose}>
          <Icon name="x" />
        </IconButton>
      </header>
      <div className="panel-body">
        {desktop && (
          <Section title={t("Workspace")} note={t("this computer")}>
            <AreaWorkspace area={area} bare />
          </Section>
        )}
        <Section
          title={t("Computers")}
          control={
            <Link prefetch={false} className="btn ghost small" href="/settings/computers">
              {t("Manage")}
            </Link>
          }
        >
          {devices.length === 0 && (
            <p className="remark">{t("None yet. Open the desktop app on a computer to add it.")}</p>
          )}
          <ul>
            {devices.map((computer) => (
              <Computer key={computer.id} {...{ computer, area, projects }} />
            ))}
          </ul>
        </Section>
        <Section
          title={t("Projects")}
          control={
            <Button variant="ghost" size="sm" onClick={() => openAdd({ areaId: area.id })}>
              <Icon name="plus" size={12} />
              {t("New task")}
            </Button>
          }
        >
          {projects.length === 0 && <p className="remark">{t("No projects")}</p>}
          <ul>
            {projects.map((project) => (
              <li key={project.id} className="flex min-h-item items-center gap-2 text-control">
                <Link
                  href={`/project/${project.id}`}
                  prefetch={false}
                  className="flex min-w-0 flex-1 items-center gap-2 hover:text-fg"
                >
                  <Dot color={projectColor(project, [area])} />
                  <span className="truncate">{project.name}</span>
                </Link>
                {desktop && <FolderTag project={project} />}
              </li>
            ))}
          </ul>
        </Section>
      </div>
    </aside>
  );
}

type SectionProps = { title: string; note?: string; control?: ReactNode; children: ReactNode };

function Section({ title, note, control, children }: SectionProps) {
  return (
    <section className="first:[&>h3]:mt-0">
      <h3 className="section-head">
        {title}
        {note && <span className="aside">{note}</span>}
        <span className="flex-1" />
        {control}
      </h3>
      {children}
    </section>
  );
}

function Computer({ computer, area, projects }: { computer: Device; area: Area; projects: Project[] }) {
  const t = useTranslation();
  const execution = useExecution();
  const local = execution.desktop && computer.id === execution.hereId;
  const names = projectsOn(computer, local, projects)
    .map(({ name }) => name)
    .join(", ");
  const about = computerNote(computer, local, t) ?? names;
  const starts = startsOn(computer, t);
  return (
    <li className="flex min-h-item items-center gap-2 text-control">
      <Icon name="laptop" size={14} className="text-mut" />
      <div className="min-w-0 flex-1 py-1" title={names}>
        <p className="flex gap-2">
          <span className="truncate">{computer.name}</span>
          <span className="flex-none text-mut2">{deviceState(computer, execution, t)}</span>
        </p>
        {about && <p className="truncate text-caption text-mut">{about}</p>}
      </div>
      {starts.length > 0 && (
        <Menu
          align="right"
          width={220}
          trigger={
            <IconButton label={t("New task on {0}", [computer.name])}>
              <Icon name="plus" size={14} />
            </IconButton>
          }
          items={starts.map(({ agent, label, hint }, index) => ({
            value: String(index),
            icon: <DoerIcon doer={agent} />,
            label,
            hint,
          }))}
          onSelect={(chosen) => {
            const { agent, runIn } = starts[Number(chosen)]!;
            openAdd({ areaId: area.id, deviceId: computer.id || undefined, agent, runIn });
          }}
        />
      )}
    </li>
  );
}

/** Where the project lies on this computer. */
function FolderTag({ project }: { project: Project }) {
  const t = useTranslation();
  const { folders } = useExecution();
  const isTavrenlys = useTavrenlyFolder();
  const { run, pending } = useAction();
  const { id, folder } = project;
  if (folder) {
    return (
      <span className="fact" title={folder}>
        <Icon name="folder" size={12} />
        <span className="truncate">{isTavrenlys(folder) ? t("Tavrenly's folder") : folderName(folder)}</span>
      </span>
    );
  }
  const [found] = folders?.projects[id] ?? [];
  if (!found) {
    return (
      <span className="fact text-dim" title={t("No folder of it on this computer")}>
        {t("Not here")}
      </span>
    );
  }
  return (
    <Button
      size="sm"
      disabled={pending}
      title={t("Found on this computer: {0}", [found.folder])}
      onClick={() => run(() => actions.linkFoundFolderAction(id, found.folder))}
    >
      {t("Found here · Use")}
    </Button>
  );
}
