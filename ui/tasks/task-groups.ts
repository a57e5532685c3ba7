import { byText } from "../../server/domain/text.ts";
import type { Task } from "../../server/domain/types.ts";
import type { AddDefaults } from "../shell/events.ts";

/* How a list groups and orders its tasks. */

export type TaskGroup = {
  id: string;
  name: string;
  tasks: Task[];
  tone?: "danger";
  /** How many tasks it has, when the page brought none of them along: `closedFrom` of the list has them. */
  held?: number;
  /** Starts folded. */
  folded?: boolean;
  /** What a task added to this group starts with, over what its list gives. Without it nothing can be added. */
  add?: AddDefaults;
};

export type TaskDisplay = {
  group: "default" | "label";
  order: "default" | "label" | "due" | "title" | "created";
};

export const DEFAULT_DISPLAY: TaskDisplay = { group: "default", order: "default" };

/** What the order menu offers. */
export const ORDER_LABEL: Record<TaskDisplay["order"], string> = {
  default: "Priority",
  label: "Label",
  due: "Due date",
  title: "Title",
  created: "Newest first",
};

/** The display that a stored text says, with the default for what it doesn't. */
export function displayOf(stored: string | null): TaskDisplay {
  let { group, order } = DEFAULT_DISPLAY;
  try {
    const choice = JSON.parse(stored ?? "null");
    if (choice?.group === "label") group = "label";
    if (Object.hasOwn(ORDER_LABEL, choice?.order)) order = choice.order;
  } catch {
    // Somebody else's text.
  }
  return { group, order };
}

/** The groups as the user wants to see them. The page's own stay as they are. */
export function shownGroups(groups: readonly TaskGroup[], { group, order }: TaskDisplay): TaskGroup[] {
  const grouped = group === "label" ? byLabel(groups.flatMap(({ tasks }) => tasks)) : groups;
  return grouped.map((shown) => ({ ...shown, tasks: inOrder(shown.tasks, order) }));
}

export const countOf = ({ tasks, held }: TaskGroup) => held ?? tasks.length;

const natural = new Intl.Collator(undefined, { sensitivity: "base", numeric: true }).compare;

/** A task with two labels stands in both groups, one that the page lists twice only once in each. */
function byLabel(listed: Task[]): TaskGroup[] {
  const tasks = [...new Map(listed.map((task) => [task.id, task])).values()];
  const labels = [...new Set(tasks.flatMap((task) => task.labels))].sort(natural);
  const groups = labels.map((label) => ({
    id: `label:${label}`,
    name: label,
    tasks: tasks.filter((task) => task.labels.includes(label)),
  }));
  const rest = tasks.filter((task) => task.labels.length === 0);
  return rest.length > 0 ? [...groups, { id: "label:", name: "No label", tasks: rest, add: {} }] : groups;
}

type Sorting = {
  by: (task: Task) => string | null | undefined;
  compare: (one: string, other: string) => number;
};

const SORTINGS: Record<Exclude<TaskDisplay["order"], "default">, Sorting> = {
  label: { by: ({ labels }) => labels.toSorted(natural)[0], compare: natural },
  due: { by: ({ dueDate }) => dueDate, compare: byText },
  title: { by: ({ title }) => title, compare: natural },
  created: { by: ({ createdAt }) => createdAt, compare: (one, other) => byText(other, one) },
};

/** Tasks without what they are ordered by come last. */
function inOrder(tasks: Task[], order: TaskDisplay["order"]): Task[] {
  if (order === "default") return tasks;
  const { by, compare } = SORTINGS[order];
  return tasks
    .map((task) => ({ task, key: by(task) ?? null }))
    .sort(({ key: one }, { key: other }) => {
      if (one === null || other === null) return Number(one === null) - Number(other === null);
      return compare(one, other);
    })
    .map(({ task }) => task);
}
