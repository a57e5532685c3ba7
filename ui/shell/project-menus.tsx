"use client";

import { useRouter } from "next/navigation";
import { type ReactNode, useState } from "react";
import type { UsageCounts } from "../../server/domain/counts.ts";
import { projectColor } from "../../server/domain/palette.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type { ActionResult, Area, Project } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction } from "./action.ts";
import {
  ColorSwatches,
  common,
  DeleteSelected,
  MENU_WIDTH,
  type MenuProps,
  sentences,
  sum,
  useRunInTurn,
} from "./area-menus.tsx";
import { ConfirmDialog } from "./dialog.tsx";
import { AreaMark, Icon } from "./icons.tsx";
import { useTranslation } from "./language.tsx";
import { Popover, PopoverItem, PopoverLabel, PopoverLink, PopoverSeparator } from "./popover.tsx";
import { Dot } from "./ui.tsx";

/** What becomes of a project's tasks once it is deleted. */
const tasksStay = (t: Translator, tasks: number, where: string) =>
  tasks === 1
    ? t("{0} stays in {1} without a project.", [t.count(tasks, "task"), where])
    : t("{0} stay in {1} without a project.", [t.count(tasks, "task"), where]);

type ProjectMenuProps = MenuProps & {
  project: Project;
  projects: Project[];
  areas: Area[];
  onRename: () => void;
};

export function ProjectMenu({
  project,
  projects,
  areas,
  anchor,
  usage,
  onClose,
  onRename,
}: ProjectMenuProps) {
  const t = useTranslation();
  const { run } = useAction();
  const [deleting, setDeleting] = useState(false);
  const [mergeInto, setMergeInto] = useState<Project | null>(null);
  const area = areas.find(({ id }) => id === project.areaId);
  const otherAreas = areas.filter((other) => other !== area);
  const otherProjects = projects.filter(({ id }) => id !== project.id);
  const update = (patch: { color?: string | null; areaId?: string }, okMessage?: string) =>
    run(() => actions.updateProjectAction(project.id, patch), okMessage);

  if (mergeInto) return <MergeDialog from={[project]} into={mergeInto} usage={usage} onClose={onClose} />;
  if (deleting) {
    const { tasks = 0 } = usage.projects.get(project.id) ?? {};
    const remove = () => {
      run(() => actions.deleteProjectAction(project.id));
      onClose();
    };
    return (
      <ConfirmDialog
        title={t("Delete {0}?", [project.name])}
        confirmLabel={t("Delete project")}
        danger
        onConfirm={remove}
        onCancel={onClose}
      >
        {sentences(
          tasks > 0 ? tasksStay(t, tasks, area?.name ?? t("the area")) : t("It has no tasks."),
          t("Its folder and agent settings are removed."),
        )}
      </ConfirmDialog>
    );
  }
  return (
    <Popover anchor={anchor} onClose={onClose} width={MENU_WIDTH}>
      <PopoverLabel>{project.name}</PopoverLabel>
      <PopoverItem
        icon={<Icon name="pen" size={14} />}
        onClick={() => {
          onClose();
          onRename();
        }}
      >
        {t("Rename")}
      </PopoverItem>
      <PopoverLink icon={<Icon name="layers" size={14} />} href={`/project/${project.id}`} onClick={onClose}>
        {t("Open tasks")}
      </PopoverLink>
      <PopoverLink
        icon={<Icon name="roadmap" size={14} />}
        href={`/roadmap?p=${project.id}`}
        onClick={onClose}
      >
        {t("Open roadmap")}
      </PopoverLink>
      <PopoverSeparator />
      <PopoverLabel>{t("Color")}</PopoverLabel>
      <ColorSwatches value={project.color} onPick={(color) => update({ color })} />
      <PopoverItem
        icon={<InheritedColor color={projectColor({ ...project, color: null }, areas)} />}
        hint={!project.color && <Icon name="check" size={14} />}
        onClick={() => project.color && update({ color: null })}
      >
        {t("Same as {0}", [area?.name ?? t("its area")])}
      </PopoverItem>
      {(otherAreas.length > 0 || otherProjects.length > 0) && <PopoverSeparator />}
      {otherAreas.length > 0 && (
        <Expandable icon={<Icon name="arrowRight" size={14} />} label={t("Move to area")}>
          <AreaRows
            areas={otherAreas}
            onPick={({ id, name }) => {
              update({ areaId: id }, t("Moved {0} to {1}", [project.name, name]));
              onClose();
            }}
          />
        </Expandable>
      )}
      {otherProjects.length > 0 && (
        <Expandable icon={<Icon name="link" size={14} />} label={t("Merge into…")}>
          <MergeTargets targets={otherProjects} areas={areas} onPick={setMergeInto} />
        </Expandable>
      )}
      <PopoverSeparator />
      <PopoverItem danger icon={<Icon name="trash" size={14} />} onClick={() => setDeleting(true)}>
        {t("Delete project…")}
      </PopoverItem>
    </Popover>
  );
}

type ProjectsMenuProps = MenuProps & { projects: Project[]; areas: Area[]; onDeleted: () => void };

export function ProjectsMenu({ projects, areas, anchor, usage, onClose, onDeleted }: ProjectsMenuProps) {
  const t = useTranslation();
  const runInTurn = useRunInTurn(projects);
  const [deleting, setDeleting] = useState(false);
  const [mergeInto, setMergeInto] = useState<Project | null>(null);
  const count = t.count(projects.length, "project");
  const areasToMoveTo = areas.filter((area) => projects.some(({ areaId }) => areaId !== area.id));

  if (mergeInto) {
    const from = projects.filter(({ id }) => id !== mergeInto.id);
    return <MergeDialog from={from} into={mergeInto} usage={usage} onClose={onClose} onMerged={onDeleted} />;
  }
  if (deleting) {
    const tasks = sum(projects.map(({ id }) => usage.projects.get(id)?.tasks));
    return (
      <DeleteSelected
        {...{ items: projects, count, onDeleted, onClose }}
        label={t("Delete projects")}
        remove={actions.deleteProjectAction}
        message={
          tasks > 0 ? t("Deleted {0}. Their tasks stay in their areas.", [count]) : t("Deleted {0}", [count])
        }
      >
        {sentences(
          tasks > 0
            ? tasksStay(t, tasks, tasks === 1 ? t("its area") : t("their areas"))
            : t("They have no tasks."),
          t("Their folders and agent settings are removed."),
        )}
      </DeleteSelected>
    );
  }
  const done: ActionResult = { ok: true };
  return (
    <Popover anchor={anchor} onClose={onClose} width={MENU_WIDTH}>
      <PopoverLabel>{count}</PopoverLabel>
      <PopoverSeparator />
      <PopoverLabel>{t("Color")}</PopoverLabel>
      <ColorSwatches
        value={common(projects.map(({ color }) => color))}
        onPick={(color) =>
          runInTurn(({ id }) => actions.updateProjectAction(id, { color }), t("Recolored {0}", [count]))
        }
      />
      <PopoverItem
        icon={<InheritedColor color="var(--mut)" />}
        hint={projects.every(({ color }) => !color) && <Icon name="check" size={14} />}
        onClick={() =>
          runInTurn(
            ({ id, color }) => (color ? actions.updateProjectAction(id, { color: null }) : done),
            t("{0} use their area's color", [count]),
          )
        }
      >
        {t("Same as their areas")}
      </PopoverItem>
      <PopoverSeparator />
      {areasToMoveTo.length > 0 && (
        <Expandable icon={<Icon name="arrowRight" size={14} />} label={t("Move to area")}>
          <AreaRows
            areas={areasToMoveTo}
            onPick={(area) => {
              runInTurn(
                ({ id, areaId }) =>
                  areaId === area.id ? done : actions.updateProjectAction(id, { areaId: area.id }),
                t("Moved {0} to {1}", [count, area.name]),
              );
              onClose();
            }}
          />
        </Expandable>
      )}
      <Expandable icon={<Icon name="link" size={14} />} label={t("Merge into…")}>
        <MergeTargets targets={projects} areas={areas} onPick={setMergeInto} />
      </Expandable>
      <PopoverSeparator />
      <PopoverItem danger icon={<Icon name="trash" size={14} />} onClick={() => setDeleting(true)}>
        {t("Delete {0}…", [count])}
      </PopoverItem>
    </Popover>
  );
}

/** A menu entry that opens further rows below it. */
function Expandable({ icon, label, children }: { icon: ReactNode; label: string; children: ReactNode }) {
  const [open, setOpen] = useState(false);
  const chevron = <Icon name={open ? "chevronDown" : "chevronRight"} size={12} />;
  return (
    <>
      <PopoverItem icon={icon} hint={chevron} expanded={open} onClick={() => setOpen(!open)}>
        {label}
      </PopoverItem>
      {open && <div className="pl-3">{children}</div>}
    </>
  );
}

function AreaRows({ areas, onPick }: { areas: Area[]; onPick: (area: Area) => void }) {
  return areas.map((area) => (
    <PopoverItem key={area.id} icon={<AreaMark area={area} dot={8} />} onClick={() => onPick(area)}>
      {area.name}
    </PopoverItem>
  ));
}

type MergeTargetsProps = { targets: Project[]; areas: Area[]; onPick: (project: Project) => void };

function MergeTargets({ targets, areas, onPick }: MergeTargetsProps) {
  return targets.map((project) => (
    <PopoverItem
      key={project.id}
      icon={<Dot color={projectColor(project, areas)} />}
      hint={
        <span className="block max-w-24 truncate">{areas.find(({ id }) => id === project.areaId)?.name}</span>
      }
      onClick={() => onPick(project)}
    >
      {project.name}
    </PopoverItem>
  ));
}

type MergeDialogProps = {
  from: Project[];
  into: Project;
  usage: UsageCounts;
  onClose: () => void;
  onMerged?: () => void;
};

function MergeDialog({ from, into, usage, onClose, onMerged }: MergeDialogProps) {
  const t = useTranslation();
  const router = useRouter();
  const { run } = useAction();
  const one = from.length === 1 ? from[0]! : null;
  const tasks = sum(from.map(({ id }) => usage.projects.get(id)?.tasks));
  const merge = () => {
    run(async () => {
      const ids = from.map(({ id }) => id);
      const answer = await actions.mergeProjectsAction(ids, into.id);
      if (answer.ok) router.push(`/project/${into.id}`);
      return answer;
    });
    onMerged?.();
    onClose();
  };
  const moved = [t.count(tasks, "task"), into.name];
  const tasksMove =
    tasks === 1
      ? t("{0} moves to {1}, after its own, and keeps its key.", moved)
      : t("{0} move to {1}, after its own, and keep their keys.", moved);
  return (
    <ConfirmDialog
      title={t("Merge {0} into {1}?", [one?.name ?? t.count(from.length, "project"), into.name])}
      confirmLabel={t("Merge projects")}
      onConfirm={merge}
      onCancel={onClose}
    >
      {sentences(
        !one && `${from.map(({ name }) => name).join(", ")}.`,
        tasks > 0 && tasksMove,
        one ? t("{0} is then deleted.", [one.name]) : t("They're then deleted."),
        one
          ? t("If {0} has no folder on this computer, it gets its.", [into.name])
          : t("If {0} has no folder on this computer, it gets theirs.", [into.name]),
      )}
    </ConfirmDialog>
  );
}

/** Stands for a colour that comes from elsewhere. */
function InheritedColor({ color }: { color: string }) {
  return <span className="size-3 rounded-full border border-dashed" style={{ borderColor: color }} />;
}
