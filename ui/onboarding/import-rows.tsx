import { type Dispatch, memo, type ReactNode, type SetStateAction } from "react";
import { AGENTS, HARNESS_LABEL, harnessAgent } from "../../server/domain/agents.ts";
import { dayDiff, toDateStr } from "../../server/domain/dates.ts";
import type { AreaCandidate, FolderCandidate, FolderMatch } from "../../server/domain/found-work.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type { Area } from "../../server/domain/types.ts";
import { CLI_LABEL } from "../sessions/run-words.ts";
import { AgentIcon, AreaMark, Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Button, Menu } from "../shell/ui.tsx";
import { type Choices, NEW_AREA, ONE_PROJECT } from "./import-choices.ts";

const REASONS: Record<FolderMatch, string> = {
  marker: "tavrenly.md",
  repo: /* translated */ "repository",
  projects: /* translated */ "its projects",
  name: /* translated */ "same name",
};

type RowProps = {
  isChosen: boolean;
  /** As it was changed to. */
  name: string | undefined;
  setChoices: Dispatch<SetStateAction<Choices>>;
};

const toggled = (set: ReadonlySet<string>, item: string) => {
  const next = new Set(set);
  if (!next.delete(item)) next.add(item);
  return next;
};

type LayoutProps = {
  label: string;
  checked: boolean;
  disabled: boolean;
  onToggle: () => void;
  folder: string;
  /** At the end of the row. */
  end: ReactNode;
  children: ReactNode;
};

/** A folder with its tick: what it becomes on the first line, where it lies on the second. */
function Row({ label, checked, disabled, onToggle, folder, end, children }: LayoutProps) {
  return (
    <div className="flex items-center gap-2.5 rounded-control px-2 py-1.5 hover:bg-hover">
      <input
        type="checkbox"
        className="size-3.5 flex-none accent-accent"
        {...{ checked, disabled }}
        aria-label={label}
        onChange={onToggle}
      />
      <div className="min-w-0 flex-1">
        <div className="flex min-h-6 min-w-0 items-center gap-2.5">{children}</div>
        <div className="truncate font-mono text-code text-mut2" title={folder}>
          {folder}
        </div>
      </div>
      {end}
    </div>
  );
}

type NameProps = { folder: string; value: string; onChange: (name: string) => void };

function NameField({ folder, value, onChange }: NameProps) {
  const t = useTranslation();
  return (
    <input
      className="field h-6 min-w-24 max-w-60 px-1.5"
      aria-label={t("Name for {0}", [folder])}
      autoComplete="off"
      value={value}
      onChange={(event) => onChange(event.target.value)}
    />
  );
}

function Unusable({ problem }: { problem: string }) {
  const t = useTranslation();
  return <span title={t.generated(problem)}>{t("Can't be used")}</span>;
}

type AreaProps = RowProps & { area: AreaCandidate; areas: readonly Area[]; becomes: string };

/** A folder that holds several projects. */
export const AreaRow = memo(function AreaRow({
  area,
  areas,
  becomes,
  isChosen,
  name: newName = area.name,
  setChoices,
}: AreaProps) {
  const t = useTranslation();
  const { folder, areaId, joins, asProject, problem } = area;
  const existing = areas.find(({ id }) => id === (areaId ?? becomes));
  const reason = joins && t(REASONS[joins.how]);

  let choice = t("Existing area");
  if (becomes === NEW_AREA) choice = t("New area");
  if (becomes === ONE_PROJECT) choice = asProject ? t("Project {0}", [asProject.name]) : t("One project");

  const choose = (value: string) =>
    setChoices((all) => ({
      ...all,
      as: { ...all.as, [folder]: value },
      areas: new Set(all.areas).add(folder),
    }));
  const rename = (name: string) =>
    setChoices((all) => ({ ...all, areaNames: { ...all.areaNames, [folder]: name } }));

  let end: ReactNode = existing && joins?.id === existing.id && !areaId ? reason : null;
  if (problem) end = <Unusable problem={problem} />;
  let name: ReactNode = <span className="truncate text-fg">{existing?.name ?? area.name}</span>;
  if (!existing && isChosen) {
    name = <NameField folder={folder} value={newName} onChange={rename} />;
  }
  return (
    <Row
      label={t("Set up {0}", [area.name])}
      checked={areaId !== null || isChosen}
      disabled={areaId !== null || problem !== null}
      onToggle={() => setChoices((all) => ({ ...all, areas: toggled(all.areas, folder) }))}
      folder={folder}
      end={<span className="flex-none text-control text-mut">{end}</span>}
    >
      {existing ? (
        <AreaMark area={existing} />
      ) : (
        <Icon name={becomes === ONE_PROJECT ? "layers" : "folder"} size={14} className="flex-none text-mut" />
      )}
      {name}
      {areaId ? (
        <span className="flex-none text-control text-mut">{t("workspace here")}</span>
      ) : (
        <Menu
          width={230}
          trigger={
            <Button size="sm" variant="ghost" disabled={problem !== null} className="max-w-45">
              <span className="truncate">{choice}</span>
              <Icon name="chevronDown" size={11} />
            </Button>
          }
          items={[
            { value: NEW_AREA, label: t("New area"), icon: <Icon name="plus" size={14} /> },
            ...areas.map((one) => ({
              value: one.id,
              label: one.name,
              icon: <AreaMark area={one} />,
              hint: joins?.id === one.id ? reason : undefined,
            })),
            {
              value: ONE_PROJECT,
              label: asProject ? t("One project: {0}", [asProject.name]) : t("One project, not an area"),
              icon: <Icon name="layers" size={14} />,
            },
          ]}
          onSelect={choose}
        />
      )}
    </Row>
  );
});

/** It gives way before the name does. */
const FACT = "shrink-1000 truncate text-control text-mut";

type ProjectProps = RowProps & {
  project: FolderCandidate;
  /** A new project, though the folder seems to belong to an existing one. */
  isOwn: boolean;
  today: string;
};

/** A folder that becomes a project, or that of an existing one. */
export const ProjectRow = memo(function ProjectRow({
  project,
  isChosen,
  isOwn,
  name = project.name,
  setChoices,
  today,
}: ProjectProps) {
  const t = useTranslation();
  const { folder, projectId, joins, problem, holds, copyOf, used, sources } = project;
  const isOpen = !projectId && !problem;
  const joined = isOpen && !isOwn ? joins : null;
  const rename = (name: string) =>
    setChoices((all) => ({ ...all, projectNames: { ...all.projectNames, [folder]: name } }));

  let end: ReactNode = ageText(Math.max(project.touched, ...Object.values(used)), today, t);
  if (problem) end = <Unusable problem={problem} />;
  if (projectId) end = t("Already a project");
  return (
    <Row
      label={t("Import {0}", [project.name])}
      checked={isOpen && isChosen}
      disabled={!isOpen}
      onToggle={() => setChoices((all) => ({ ...all, projects: toggled(all.projects, folder) }))}
      folder={folder}
      end={
        <>
          <span className="flex flex-none gap-1" title={sourcesText(sources, t)}>
            {AGENTS.map((agent) => used[agent] !== undefined && <AgentIcon key={agent} agent={agent} />)}
          </span>
          <span className="w-28 flex-none text-right text-control text-mut max-sm:w-19">{end}</span>
        </>
      }
    >
      {isOpen && isChosen && !joined ? (
        <NameField folder={folder} value={name} onChange={rename} />
      ) : (
        <span className={isOpen ? "truncate text-fg" : "truncate text-mut"}>
          {joined?.name ?? project.name}
        </span>
      )}
      {joins && isOpen && (
        <Button
          size="sm"
          variant="ghost"
          className="flex-none"
          title={
            joined
              ? t("Your project {0} gets this folder here. Select to make a new project instead.", [
                  joins.name,
                ])
              : t("Select to give this folder to your project {0} instead.", [joins.name])
          }
          onClick={() => setChoices((all) => ({ ...all, own: toggled(all.own, folder) }))}
        >
          {joined ? t("Existing project") : t("New project")}
        </Button>
      )}
      {holds > 1 && <span className={FACT}>{t("{0} repositories", [holds])}</span>}
      {copyOf && isOpen && (
        <span className={FACT} title={t("Another copy of the same repository")}>
          {t("copy of {0}", [copyOf])}
        </span>
      )}
    </Row>
  );
});

const sourcesText = (sources: FolderCandidate["sources"], t: Translator) =>
  sources
    .map((source) =>
      source.endsWith("-cli") ? t(CLI_LABEL[harnessAgent(source)]) : t(HARNESS_LABEL[source]),
    )
    .join(", ");

/** How long ago a folder was last worked in, by the calendar. Nothing for one that never was. */
export function ageText(at: number, today: string, t: Translator): string | null {
  if (at <= 0) return null;
  const days = dayDiff(toDateStr(new Date(at)), today);
  if (days < 1) return t("today");
  if (days < 2) return t("yesterday");
  if (days < 31) return t("{0} days ago", [days]);
  const months = Math.round(days / 30.4);
  if (months >= 12) return t("over a year ago");
  return months === 1 ? t("1 month ago") : t("{0} months ago", [months]);
}
