import { useRef, useState } from "react";
import { dateOnly, timeOf } from "../../../server/domain/dates.ts";
import type { Task } from "../../../server/domain/types.ts";
import { Icon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import type { PopoverAnchor } from "../../shell/layers.ts";
import { Popover, PopoverItem, PopoverSeparator } from "../../shell/popover.tsx";
import { once } from "../../shell/presses.ts";
import { DatePicker } from "../../tasks/date-picker.tsx";
import type { TaskChip } from "./chips.ts";

export type ChipActions = {
  open: (task: Task) => void;
  /** The time counts for deadlines only. */
  move: (task: Task, kind: MenuKind, day: string, time: string) => void;
  removeDate: (task: Task, kind: "due" | "plan") => void;
  remove: (task: Task) => void;
};

export type MenuKind = TaskChip["kind"] | "none";

type MenuProps = {
  task: Task;
  kind: MenuKind;
  anchor: PopoverAnchor;
  actions: ChipActions;
  onClose: () => void;
};

/** What can be done with a task from the month. */
export function ChipMenu({ task, kind, anchor, actions, onClose }: MenuProps) {
  const t = useTranslation();
  const [picking, setPicking] = useState(false);
  const [deleting, setDeleting] = useState(false);
  const question = task.repeat ? "Delete it and its repeats? Click again" : "Delete {0}? Click again";
  const present = (kind === "due" ? task.dueDate : kind === "plan" ? task.plannedDate : null) ?? "";
  /** Counts once the user goes on elsewhere, but not after Escape. One press may end its typing and close the menu. */
  const picked = useRef("");

  const closing = (action: () => void) => () => {
    action();
    onClose();
  };
  const apply = closing(() => {
    const date = picked.current;
    if (date && date !== present) actions.move(task, kind, dateOnly(date), timeOf(date) ?? "");
  });

  return (
    <Popover anchor={anchor} onClose={(cause) => (cause === "escape" ? onClose() : apply())} width={288}>
      <div className="flex gap-2 px-2.5 pt-1.5 pb-1 text-control text-fg">
        <span className="key leading-5">{task.key}</span>
        <span className="truncate">{task.title}</span>
      </div>
      <PopoverItem
        icon={<Icon name="arrowRight" />}
        onClick={() => {
          apply();
          actions.open(task);
        }}
      >
        {t("Open task")}
      </PopoverItem>
      {kind !== "done" && (
        <PopoverItem icon={<Icon name="calendar" />} expanded={picking} onClick={() => setPicking(!picking)}>
          {kind === "none" ? t("Plan for a day") : t("Change date")}
        </PopoverItem>
      )}
      {picking && (
        <DatePicker
          value={picked.current || present}
          withTime={kind === "due"}
          onChange={(date, final) => {
            picked.current = date;
            if (final) apply();
          }}
          onDone={apply}
        />
      )}
      {(kind === "due" || kind === "plan") && (
        <PopoverItem icon={<Icon name="x" />} onClick={closing(() => actions.removeDate(task, kind))}>
          {kind === "due" ? t("Remove due date") : t("Remove planned date")}
        </PopoverItem>
      )}
      <PopoverSeparator />
      <PopoverItem
        danger
        icon={<Icon name="trash" />}
        onClick={once(deleting ? closing(() => actions.remove(task)) : () => setDeleting(true))}
      >
        {deleting ? t(question, [task.key]) : t("Delete task")}
      </PopoverItem>
    </Popover>
  );
}
