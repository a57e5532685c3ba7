"use client";

import { type ComponentType, useState } from "react";
import type { UsageCounts } from "../../server/domain/counts.ts";
import { PALETTE } from "../../server/domain/palette.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type { ActionResult, Area } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction } from "./action.ts";
import { IconChooser, PictureChooser } from "./area-icons.tsx";
import { ConfirmDialog } from "./dialog.tsx";
import { Icon } from "./icons.tsx";
import { useTranslation } from "./language.tsx";
import type { PopoverAnchor } from "./layers.ts";
import { Popover, PopoverItem, PopoverLabel, PopoverLink, PopoverSeparator } from "./popover.tsx";
import { Dot } from "./ui.tsx";

export const MENU_WIDTH = 240;

export type MenuProps = { anchor: PopoverAnchor; usage: UsageCounts; onClose: () => void };

export const sum = (counts: (number | undefined)[]) =>
  counts.reduce<number>((total, count) => total + (count ?? 0), 0);

/** The value that all of them have, or null. */
export const common = <Value,>(values: Value[]) => (new Set(values).size === 1 ? values[0]! : null);

/** What becomes of an area's tasks once it is deleted. */
const tasksToInbox = (t: Translator, tasks: number) =>
  tasks === 1
    ? t("{0} stays and moves to the Inbox.", [t.count(tasks, "task")])
    : t("{0} stay and move to the Inbox.", [t.count(tasks, "task")]);

export const sentences = (...parts: (string | false)[]) => parts.filter(Boolean).join(" ");

/** Does one thing to each item of a selection in turn, up to the first refusal, and reports once. */
export function useRunInTurn<Item>(items: readonly Item[]) {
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

/** Sets an area's folder on this computer. It comes from the room of the sessions, which is above this one. */
export type WorkspaceField = ComponentType<{ area: Area; onSaved: () => void }>;

type AreaMenuProps = MenuProps & {
  area: Area;
  Workspace?: WorkspaceField;
  onRename: () => void;
  onNewProject: () => void;
  onMoveUp?: () => void;
  onMoveDown?: () => void;
};

export function AreaMenu({ area, anchor, usage, Workspace, onClose, ...on }: AreaMenuProps) {
  const t = useTranslation();
  const { run } = useAction();
  const [deleting, setDeleting] = useState(false);
  const [isPlacing, setPlacing] = useState(false);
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
    <Popover anchor={anchor} onClose={onClose} width={MENU_WIDTH}>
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
      {Workspace && (
        <PopoverItem
          icon={<Icon name="folder" size={14} />}
          hint={<Icon name={isPlacing ? "chevronDown" : "chevronRight"} size={12} />}
          expanded={isPlacing}
          onClick={() => setPlacing(!isPlacing)}
        >
          {t("Workspace…")}
        </PopoverItem>
      )}
      {Workspace && isPlacing && (
        <div className="px-2.5 pt-1 pb-2">
          <Workspace key={area.folder} area={area} onSaved={onClose} />
        </div>
      )}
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
    return (
      <DeleteSelected
        {...{ items: areas, count, onDeleted, onClose }}
        label={t("Delete areas")}
        remove={actions.deleteAreaAction}
        message={
          tasks > 0 ? t("Deleted {0}. Their tasks moved to the Inbox.", [count]) : t("Deleted {0}", [count])
        }
      >
        {sentences(
          projects > 0 && t("{0} in them will be deleted too.", [t.count(projects, "project")]),
          tasks > 0 ? tasksToInbox(t, tasks) : t("They have no tasks."),
        )}
      </DeleteSelected>
    );
  }
  return (
    <Popover anchor={anchor} onClose={onClose} width={MENU_WIDTH}>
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

type DeleteSelectedProps = Pick<AreasMenuProps, "onDeleted" | "onClose"> & {
  items: readonly { id: string; name: string }[];
  count: string;
  label: string;
  remove: (id: string) => Promise<ActionResult>;
  message: string;
  children: string;
};

/** Asks before a whole selection is deleted. */
export function DeleteSelected({
  items,
  count,
  label,
  remove,
  message,
  children,
  ...on
}: DeleteSelectedProps) {
  const t = useTranslation();
  const runInTurn = useRunInTurn(items);
  const deleteAll = () => {
    runInTurn(({ id }) => remove(id), message);
    on.onDeleted();
    on.onClose();
  };
  return (
    <ConfirmDialog
      title={t("Delete {0}?", [count])}
      confirmLabel={label}
      danger
      onConfirm={deleteAll}
      onCancel={on.onClose}
    >
      {sentences(`${items.map(({ name }) => name).join(", ")}.`, children)}
    </ConfirmDialog>
  );
}

export function ColorSwatches({ value, onPick }: { value: string | null; onPick: (color: string) => void }) {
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
