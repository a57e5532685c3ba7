"use client";

import { useDeferredValue, useState } from "react";
import type { ProjectSettingsData, ServersView } from "../../server/app/data/project-settings.ts";
import { AGENT_LABEL, AGENTS, DEFAULT_AGENT, DOER_LABEL } from "../../server/domain/agents.ts";
import { projectColor } from "../../server/domain/palette.ts";
import type { Area, Project } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { ImportProjects } from "../onboarding/import-projects.tsx";
import { AreaWorkspace } from "../sessions/area-workspace.tsx";
import { FolderField } from "../sessions/folder-field.tsx";
import { ProjectFolder } from "../sessions/project-folder.tsx";
import { orElse, useAction, useOptimisticValue } from "../shell/action.ts";
import { AreaMark, Icon } from "../shell/icons.tsx";
import { useAddition } from "../shell/kept-fields.ts";
import { useTranslation } from "../shell/language.tsx";
import { isEnter } from "../shell/text-fields.tsx";
import { Button, Dot, Menu, toast } from "../shell/ui.tsx";
import { SettingsSection } from "./blocks.tsx";
import { ProjectServersChooser } from "./project-servers.tsx";

/** Hundreds of projects would hold the page up: those that nobody sees at first are added once it shows. */
const FIRST = 20;

/** Where each project's sessions run on this computer, with which agent and which MCP servers. */
export function ProjectSettings({ projects, areas, agents, unmarked }: ProjectSettingsData) {
  const t = useTranslation();
  const [importing, setImporting] = useState(false);
  const most = useDeferredValue(projects.length, FIRST);
  return (
    <>
      {unmarked > 0 && <MarkerBanner count={unmarked} />}
      {agents && (
        <SettingsSection
          title={t("Area workspaces")}
          note={t(
            "Connect an area to an existing Codex or Claude project by choosing its folder on this computer. Tasks and projects without their own folder inherit it.",
          )}
        >
          {areas.map((area) => (
            <div key={`${area.id} ${area.folder}`} className="px-4 py-3">
              <AreaWorkspace area={area} />
            </div>
          ))}
        </SettingsSection>
      )}

      <SettingsSection
        action={
          agents && (
            <Button size="sm" variant="ghost" onClick={() => setImporting(true)}>
              <Icon name="download" size={13} />
              {t("Import from Claude and Codex")}
            </Button>
          )
        }
        note={
          agents
            ? t(
                "A session uses its task's folder, then its project's, then its area's workspace. Without any of these, Tavrenly makes an empty folder for the task.",
              )
            : t("Folders are set in the desktop app, on the computer where the sessions run.")
        }
      >
        {projects.slice(0, most).map((project) => (
          <ProjectBlock key={project.id} project={project} areas={areas} view={agents?.[project.id]} />
        ))}
        <NewProject areas={areas} hasFolders={agents !== null} />
      </SettingsSection>
      {importing && <ImportProjects areas={areas} onClose={() => setImporting(false)} />}
    </>
  );
}

function MarkerBanner({ count }: { count: number }) {
  const t = useTranslation();
  const { run, pending } = useAction();
  return (
    <div className="flex items-center gap-3 rounded-card border border-line2 px-4 py-3 text-control">
      <Icon name="link" size={14} className="flex-none text-mut" />
      <p className="flex-1 text-pretty">
        {count === 1
          ? t(
              "1 linked folder here doesn't have a tavrenly.md yet. It names the project or area, so your other computers find their copy of the folder, even without a repository.",
            )
          : t(
              "{0} linked folders here don't have a tavrenly.md yet. It names the project or area, so your other computers find their copy of the folder, even without a repository.",
              [count],
            )}
      </p>
      <Button size="sm" disabled={pending} onClick={() => run(() => actions.markFoldersAction())}>
        {t("Add tavrenly.md")}
      </Button>
    </div>
  );
}

type BlockProps = { project: Project; areas: Area[]; view: ServersView | undefined };

function ProjectBlock({ project, areas, view }: BlockProps) {
  const t = useTranslation();
  const { run } = useAction();
  const { id, name } = project;
  const [agent, show] = useOptimisticValue(project.agent);
  const areaFolder = areas.find((area) => area.id === project.areaId)?.folder;
  return (
    <section
      aria-label={name}
      className="grid grid-cols-1 gap-2 px-4 py-3 [contain-intrinsic-height:auto_121px] [content-visibility:auto]"
    >
      <div className="flex min-w-0 items-center gap-2">
        <Dot color={projectColor(project, areas)} size={7} />
        <span className="min-w-0 flex-1 truncate font-medium text-fg">{name}</span>
        <Menu
          align="right"
          width={170}
          trigger={
            <Button size="sm" variant="ghost">
              {agent ? t(DOER_LABEL[agent]) : t("No agent")}
              <Icon name="chevronDown" size={11} />
            </Button>
          }
          items={[
            { value: "" as const, label: t("No agent") },
            ...AGENTS.map((value) => ({ value, label: AGENT_LABEL[value] })),
          ]}
          onSelect={(value) =>
            run(() => {
              const agent = value || null;
              show(agent);
              return actions.updateProjectAction(id, { agent });
            }, "Saved")
          }
        />
      </div>
      {view && <ProjectFolder project={project} areaFolder={areaFolder} message={t("Folder saved")} />}
      {view && <ProjectServersChooser projectId={id} name={name} view={view} />}
    </section>
  );
}

function NewProject({ areas, hasFolders }: { areas: Area[]; hasFolders: boolean }) {
  const t = useTranslation();
  const { run } = useAction();
  const [areaId, setAreaId] = useState(() => (areas.find(({ key }) => key === "DEV") ?? areas[0])?.id ?? "");
  const [folder, setFolder] = useState<string | null>(null);
  const area = areas.find(({ id }) => id === areaId);
  const create = (typed: string) => {
    setFolder(null);
    return orElse(
      actions.createProjectAction({
        name: typed,
        areaId,
        folder: folder?.trim() || null,
        agent: DEFAULT_AGENT,
      }),
      () => setFolder((chosen) => chosen ?? folder),
    );
  };
  const name = useAddition("new project's name", run, create, "setting");
  const add = () => (name.text.trim() ? name.add() : toast("Give the project a name", "error"));
  return (
    <section
      aria-label={t("New project")}
      className="grid grid-cols-1 gap-2 rounded-b-card bg-strip px-4 py-3"
    >
      <p className="text-caption text-mut2">{t("New project")}</p>
      <div className="flex flex-wrap items-center gap-2">
        <input
          className="field min-w-40 flex-1"
          placeholder={t("Name")}
          aria-label={t("Project name")}
          autoComplete="off"
          value={name.text}
          onChange={(event) => name.write(event.target.value)}
          onKeyDown={(event) => isEnter(event) && add()}
        />
        <Menu
          width={160}
          trigger={
            <Button className="max-w-40">
              <Dot color={area?.color ?? "var(--mut)"} size={7} />
              <span className="truncate">{area?.name}</span>
              <Icon name="chevronDown" size={11} />
            </Button>
          }
          items={areas.map((area) => ({
            value: area.id,
            label: area.name,
            icon: <AreaMark area={area} />,
          }))}
          onSelect={setAreaId}
        />
        <Button onClick={add}>{t("Add project")}</Button>
      </div>
      {hasFolders && (
        <FolderField
          name="new project's folder"
          label={t("Project folder")}
          value={folder}
          own=""
          empty={t("Folder (optional)")}
          clear={t("Remove the folder")}
          onChange={async (chosen) => {
            setFolder(chosen);
            return { ok: true };
          }}
        />
      )}
    </section>
  );
}
