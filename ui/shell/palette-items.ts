import type { PaletteTask } from "../../server/app/data/shell.ts";
import { isOpenTask } from "../../server/domain/counts.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type { Project, TaskStatus } from "../../server/domain/types.ts";
import type { IconName } from "./icons.tsx";
import { PALETTE_PAGES } from "./pages.ts";

export type PaletteItem = {
  id: string;
  label: string;
  hint?: string;
  icon: IconName | { status: TaskStatus };
  /** Where choosing it leads; without one it opens quick add. */
  href?: string;
};

const MOST_TASKS = 12;

/** What the palette offers for the typed text: commands and pages always, projects and tasks once it says something. */
export function paletteItems(
  typed: string,
  projects: readonly Pick<Project, "id" | "name">[],
  tasks: readonly PaletteTask[],
  t: Translator,
): PaletteItem[] {
  const query = typed.trim().toLowerCase();
  const matches = (...texts: string[]) => texts.some((text) => text.toLowerCase().includes(query));
  const items: PaletteItem[] = [];
  if (matches(t("new task"), "create"))
    items.push({ id: "new", label: t("New task"), hint: "C", icon: "pen" });
  for (const { name, href, icon } of PALETTE_PAGES) {
    const page = t(name);
    if (matches(page, t("go to {0}", [page]))) {
      items.push({ id: href, label: t("Go to {0}", [page]), icon, href });
    }
  }
  if (!query) return items;
  for (const { id, name } of projects) {
    if (matches(name)) {
      items.push({
        id: `project ${id}`,
        label: name,
        hint: t("Project"),
        icon: "layers",
        href: `/project/${id}`,
      });
    }
  }
  // Whoever types a whole key means that task. One that repeats leaves many closed ones of its name behind.
  const [named, open, closed]: [PaletteItem[], PaletteItem[], PaletteItem[]] = [[], [], []];
  for (const task of tasks) {
    const { key, title, status, href } = task;
    const others = isOpenTask(task) ? open : closed;
    const found = key.toLowerCase() === query ? named : others;
    if (found.length === MOST_TASKS || !matches(key, title)) continue;
    found.push({ id: key, label: title, hint: key, icon: { status }, href });
  }
  return [...named, ...items, ...[...open, ...closed].slice(0, MOST_TASKS - named.length)];
}
