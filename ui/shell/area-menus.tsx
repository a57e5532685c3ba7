"use client";

import { useRouter } from "next/navigation";
import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef, useState } from "react";
import type { UsageCounts } from "../../server/domain/counts.ts";
import { PALETTE, projectColor } from "../../server/domain/palette.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type { ActionResult, Area, Project } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction } from "./action.ts";
import { IconChooser, PictureChooser } from "./area-icons.tsx";
import { ConfirmDialog } from "./dialog.tsx";
import { AreaMark, Icon } from "./icons.tsx";
import { useTranslation } from "./language.tsx";
import type { PopoverAnchor } from "./layers.ts";
import { anchorOf, Popover, PopoverItem, PopoverLabel, PopoverLink, PopoverSeparator } from "./popover.tsx";
import { cx, Dot } from "./ui.tsx";

const WIDTH = 240;

type MenuProps = { anchor: PopoverAnchor; usage: UsageCounts; onClose: () => void };

const sum = (counts: (number | undefined)[]) =>
  counts.reduce<number>((total, count) => total + (count ?? 0), 0);

/** The value that all of them have, or null. */
const common = <Value,>(values: Value[]) => (new Set(values).size === 1 ? values[0]! : null);

/** What becomes of an area's tasks once it is deleted. */
const tasksToInbox = (t: Translator, tasks: number) =>
  tasks === 1
    ? t("{0} stays and moves to the Inbox.", [t.count(tasks, "task")])
    : t("{0} stay and move to the Inbox.", [t.count(tasks, "task")]);

/** What becomes of a project's tasks once it is deleted. */
const tasksStay = (t: Translator, tasks: number, where: string) =>
  tasks === 1
    ? t("{0} stays in {1} without a project.", [t.count(tasks, "task"), where])
    : t("{0} stay in {1} without a project.", [t.count(tasks, "task"), where]);

const sentences = (...parts: (string | false)[]) => parts.filter(Boolean).join(" ");

/** Does one thing to each item of a selection in turn, up to the first refusal, and reports once. */
function useRunInTurn<Item>(items: readonly Item[]) {
  const { run } = useAction();
  return (step: (item: Item) => Promise<ActionResult> | ActionResult, message: string) =>
    run(async () => {
      for (const item of items) {
        const answer = await step(item);
        if (!answer.ok) return answer;
      }
      return { ok: true, message };
    });
}

type AreaMenuProps = MenuProps & {
  area: Area;
  onRename: () => void;
  onNewProject: () => void;
  onMoveUp?: () => void;
  onMoveDown?: () => void;
};

export function AreaMenu({ area, anchor, usage, onClose, ...on }: AreaMenuProps) {
  const t = useTranslation();
  const { run } = useAction();
  const [deleting, setDeleting] = useState(false);
  const closing = (act: () => void) => () => {
    onClose();
    act();
  };
  if (deleting) {
    const { projects = 0, tasks = 0 } = usage.areas.get(area.id) ?? {};
    const projectsGo =
      projects === 1
        ? t("Its project will be deleted too.")
        : t("Its {0} projects will be deleted too.", [projects]);
    return (
      <ConfirmDialog
        title={t("Delete {0}?", [area.name])}
        confirmLabel={t("Delete area")}
        danger
        onConfirm={closing(() => run(() => actions.deleteAreaAction(area.id)))}
        onCancel={onClose}
      >
        {sentences(projects > 0 && projectsGo, tasks > 0 ? tasksToInbox(t, tasks) : t("It has no tasks."))}
      </ConfirmDialog>
    );
  }
  return (
    <Popover anchor={anchor} onClose={onClose} width={WIDTH}>
      <PopoverLabel>
        {area.name} <span className="key">{area.key}</span>
      </PopoverLabel>
      <PopoverItem icon={<Icon name="pen" size={14} />} onClick={closing(on.onRename)}>
        {t("Rename")}
      </PopoverItem>
      <PopoverItem icon={<Icon name="plus" size={14} />} onClick={closing(on.onNewProject)}>
        {t("New project")}
      </PopoverItem>
      <PopoverLink icon={<Icon name="layers" size={14} />} href={`/area/${area.id}`} onClick={onClose}>
        {t("Open tasks")}
      </PopoverLink>
      {(on.onMoveUp || on.onMoveDown) && <PopoverSeparator />}
      {on.onMoveUp && (
        <PopoverItem
          icon={<Icon name="arrowRight" size={14} className="-rotate-90" />}
          onClick={closing(on.onMoveUp)}
        >
          {t("Move up")}
        </PopoverItem>
      )}
      {on.onMoveDown && (
        <PopoverItem
          icon={<Icon name="arrowRight" size={14} className="rotate-90" />}
          onClick={closing(on.onMoveDown)}
        >
          {t("Move down")}
        </PopoverItem>
      )}
      <PopoverSeparator />
      <PopoverLabel>{t("Color")}</PopoverLabel>
      <ColorSwatches
        value={area.color}
        onPick={(color) => run(() => actions.updateAreaAction(area.id, { color }))}
      />
      <PopoverSeparator />
      <IconChooser area={area} onPick={(icon) => run(() => actions.updateAreaAction(area.id, { icon }))} />
      <PopoverSeparator />
      <PictureChooser
        area={area}
        onPick={(picture) => run(() => actions.setAreaPictureAction(area.id, picture))}
      />
      <PopoverSeparator />
      <PopoverItem danger icon={<Icon name="trash" size={14} />} onClick={() => setDeleting(true)}>
        {t("Delete area…")}
      </PopoverItem>
    </Popover>
  );
}

type AreasMenuProps = MenuProps & { areas: Area[]; onDeleted: () => void };

export function AreasMenu({ areas, anchor, usage, onClose, onDeleted }: AreasMenuProps) {
  const t = useTranslation();
  const runInTurn = useRunInTurn(areas);
  const [deleting, setDeleting] = useState(false);
  const count = t.count(areas.length, "area");
  if (deleting) {
    const projects = sum(areas.map(({ id }) => usage.areas.get(id)?.projects));
    const tasks = sum(areas.map(({ id }) => usage.areas.get(id)?.tasks));
    const deleteAll = () => {
      runInTurn(
        ({ id }) => actions.deleteAreaAction(id),
        tasks > 0 ? t("Deleted {0}. Their tasks moved to the Inbox.", [count]) : t("Deleted {0}", [count]),
      );
      onDeleted();
      onClose();
    };
    return (
      <ConfirmDialog
        title={t("Delete {0}?", [count])}
        confirmLabel={t("Delete areas")}
        danger
        onConfirm={deleteAll}
        onCancel={onClose}
      >
        {sentences(
          `${areas.map(({ name }) => name).join(", ")}.`,
          projects > 0 && t("{0} in them will be deleted too.", [t.count(projects, "project")]),
          tasks > 0 ? tasksToInbox(t, tasks) : t("They have no tasks."),
        )}
      </ConfirmDialog>
    );
  }
  return (
    <Popover anchor={anchor} onClose={onClose} width={WIDTH}>
      <PopoverLabel>{count}</PopoverLabel>
      <PopoverSeparator />
      <PopoverLabel>{t("Color")}</PopoverLabel>
      <ColorSwatches
        value={common(areas.map(({ color }) => color))}
        onPick={(color) =>
          runInTurn(({ id }) => actions.updateAreaAction(id, { color }), t("Recolored {0}", [count]))
        }
      />
      <PopoverSeparator />
      <PopoverItem danger icon={<Icon name="trash" size={14} />} onClick={() => setDeleting(true)}>
        {t("Delete {0}…", [count])}
      </PopoverItem>
    </Popover>
  );
}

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
    <Popover anchor={anchor} onClose={onClose} width={WIDTH}>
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
    const deleteAll = () => {
      runInTurn(
        ({ id }) => actions.deleteProjectAction(id),
        tasks > 0 ? t("Deleted {0}. Their tasks stay in their areas.", [count]) : t("Deleted {0}", [count]),
      );
      onDeleted();
      onClose();
    };
    return (
      <ConfirmDialog
        title={t("Delete {0}?", [count])}
        confirmLabel={t("Delete projects")}
        danger
        onConfirm={deleteAll}
        onCancel={onClose}
      >
        {sentences(
          `${projects.map(({ name }) => name).join(", ")}.`,
          tasks > 0
            ? tasksStay(t, tasks, tasks === 1 ? t("its area") : t("their areas"))
            : t("They have no tasks."),
          t("Their folders and agent settings are removed."),
        )}
      </ConfirmDialog>
    );
  }
  const done: ActionResult = { ok: true };
  return (
    <Popover anchor={anchor} onClose={onClose} width={WIDTH}>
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

function ColorSwatches({ value, onPick }: { value: string | null; onPick: (color: string) => void }) {
  return (
    <div className="flex justify-between px-1.5 pb-1">
      {PALETTE.map((color) => (
        <button
          key={color.value}
          type="button"
          className="grid size-5 place-items-center rounded-mark hover:bg-hover aria-pressed:bg-sel aria-pressed:outline aria-pressed:outline-accent"
          aria-label={color.name}
          title={color.name}
          aria-pressed={color.value.toLowerCase() === value?.toLowerCase()}
          onClick={() => onPick(color.value)}
        >
          <Dot color={color.value} size={12} />
        </button>
      ))}
    </div>
  );
}

type InlineNameProps = {
  initial: string;
  placeholder: string;
  onSave: (name: string) => void;
  onCancel: () => void;
  className?: string;
};

/** A name being written where it stands. */
export function InlineName({ initial, placeholder, onSave, onCancel, className }: InlineNameProps) {
  const field = useRef<HTMLInputElement>(null);
  useLayoutEffect(() => {
    // Selecting alone would leave it out of sight at the end of a long list.
    field.current!.focus();
    field.current!.select();
  }, []);
  const finished = useRef(false);
  const finish = (typed: string | null) => {
    // Enter takes the field away, which then loses the focus too.
    if (finished.current) return;
    finished.current = true;
    const name = typed?.trim();
    if (name && name !== initial) onSave(name);
    else onCancel();
  };
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.nativeEvent.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
    event.preventDefault();
    event.stopPropagation();
    finish(event.key === "Enter" ? event.currentTarget.value : null);
  };
  return (
    <input
      className={cx("min-w-0 flex-1 bg-transparent text-fg outline-none", className)}
      ref={field}
      defaultValue={initial}
      placeholder={placeholder}
      aria-label={placeholder}
      onBlur={(event) => finish(event.currentTarget.value)}
      onKeyDown={onKeyDown}
    />
  );
}

type MoreButtonProps = {
  label: string;
  open: boolean;
  onOpen: (anchor: PopoverAnchor) => void;
  onClose: () => void;
  className?: string;
};

/** Opens a row's menu, and closes it again. */
export function MoreButton({ label, open, onOpen, onClose, className }: MoreButtonProps) {
  // The press that begins a click here has closed the menu before the click arrives.
  const pressedOpen = useRef(false);
  return (
    <button
      type="button"
      className={cx("icon-btn reveal", className)}
      aria-label={label}
      title={label}
      aria-haspopup="menu"
      aria-expanded={open}
      onPointerDown={() => {
        pressedOpen.current = open;
      }}
      onClick={(event) => {
        event.preventDefault();
        if (open || pressedOpen.current) onClose();
        else onOpen(anchorOf(event.currentTarget));
        pressedOpen.current = false;
      }}
    >
      <Icon name="more" size={15} />
    </button>
  );
}
