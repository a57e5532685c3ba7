import { PRIORITY_LABEL, STATUS_LABEL } from "../../server/domain/tasks.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type { Area, Doer, Priority, Project, Task, TaskStatus } from "../../server/domain/types.ts";
import { doerItems } from "../sessions/doer.tsx";
import { AreaMark, Icon, type IconName, PriorityIcon, StatusIcon } from "../shell/icons.tsx";
import type { MenuItem } from "../shell/ui.tsx";
import { doneBy } from "./task-fields.ts";

/* What the menus for a task's fields offer, wherever they stand. An empty value means none. */

export const statusItems = (statuses: readonly TaskStatus[], t: Translator) =>
  statuses.map((status) => ({
    value: status,
    icon: <StatusIcon status={status} />,
    label: t(STATUS_LABEL[status]),
  }));

const PRIORITIES: Priority[] = [1, 2, 3, 4, 0];

export const priorityItems = (t: Translator) =>
  PRIORITIES.map((priority) => ({
    value: String(priority),
    icon: <PriorityIcon priority={priority} />,
    label: t(PRIORITY_LABEL[priority]),
  }));

export const areaItems = (areas: readonly Area[], none: { icon: IconName; label: string }): MenuItem[] => [
  { value: "", icon: <Icon name={none.icon} size={14} />, label: none.label },
  ...areas.map((area) => ({ value: area.id, icon: <AreaMark area={area} />, label: area.name })),
];

export const projectItems = (projects: readonly Project[], t: Translator): MenuItem[] => [
  { value: "", icon: <Icon name="x" size={14} />, label: t("No project") },
  ...projects.map(({ id, name }) => ({ value: id, icon: <Icon name="layers" size={14} />, label: name })),
];

export type DoerProps = {
  task: Task;
  project: Project | undefined;
  pending: boolean;
  save: (changes: Partial<Task>) => void;
};

/** Who does the task, as a `Choice` offers and saves it. */
export const doerChoice = ({ task, project, pending, save }: DoerProps, t: Translator) => ({
  items: doerItems(project, null, t).map((item) => ({
    ...item,
    disabled: pending,
  })),
  onChoose: (doer: string) => save(doneBy((doer || null) as Doer | null, task, project)),
});
