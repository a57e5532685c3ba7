import { z } from "zod";
import { taskCounts } from "../../domain/counts.ts";
import { nextColor } from "../../domain/palette.ts";
import type { Area } from "../../domain/types.ts";
import { store } from "../../store/facade.ts";
import { areaField, EXAMPLE_ICONS, nameField, PALETTE_NAMES } from "../fields.ts";
import { resolveArea } from "../lookups.ts";
import { resolveColour, resolveIcon } from "../readers.ts";
import { refuse } from "../refusal.ts";
import { defineTool } from "../registry.ts";
import { colourName, countOf, joined } from "../texts.ts";

const areaText = ({ name, id, key, color, icon }: Area) =>
  joined([name, `id ${id}`, `key ${key}`, colourName(color), icon && `icon ${icon}`]);

export const listAreas = defineTool({
  name: "list_areas",
  title: "List areas",
  description:
    "Areas are the top level (like Work, Personal, Health). Each has an id, a name, a key used in task keys (WRK-12), a color and maybe an icon.",
  kind: "read",
  input: {},
  async handler() {
    const [areas, projects, tasks] = await Promise.all([
      store.listAreas(),
      store.listProjects(),
      store.listTasks(),
    ]);
    const counts = taskCounts(areas, projects, tasks).areas;
    const lines = areas.map((area) =>
      joined([
        areaText(area),
        !area.icon && area.picture && "its own picture",
        countOf(counts.get(area.id)!.projects, "project"),
        countOf(counts.get(area.id)!.open, "open task"),
      ]),
    );
    return lines.join("\n") || "No areas yet.";
  },
});

export const createArea = defineTool({
  name: "create_area",
  title: "Create area",
  description: `Add an area. Its key (for task keys like WRK-12) is made from the name. Colors: ${PALETTE_NAMES}, or a hex color. Icons: Lucide names such as ${EXAMPLE_ICONS}.`,
  kind: "create",
  input: {
    name: nameField,
    color: z.string().describe("Palette name or hex; defaults to an unused palette color").optional(),
    icon: z.string().describe("One of the icons; without one the area shows a dot").optional(),
  },
  async handler({ name, color, icon }) {
    if (!name.trim()) refuse("An area needs a name.");
    const area = await store.createArea({
      name: name.trim(),
      color: color?.trim()
        ? resolveColour(color)
        : nextColor((await store.listAreas()).map((other) => other.color)),
      icon: icon?.trim() ? resolveIcon(icon) : null,
    });
    return `Created area ${areaText(area)}.`;
  },
});

export const updateArea = defineTool({
  name: "update_area",
  title: "Update area",
  description: `Rename an area, or change its color or icon. A new name gives the area the key made from it, which its new tasks get; existing task keys don't change. Icons: Lucide names such as ${EXAMPLE_ICONS}. An icon replaces the area's own picture, which only the app sets.`,
  kind: "write",
  input: {
    area: areaField,
    name: nameField.optional(),
    color: z.string().describe(`${PALETTE_NAMES}, or a hex color`).optional(),
    icon: z.string().describe("One of the icons, or none to show the dot again").optional(),
  },
  async handler({ area: text, name, color, icon }) {
    const area = await resolveArea(text);
    if (name !== undefined && !name.trim()) refuse("The name can't be empty.");
    await store.updateArea(area.id, {
      name: name?.trim(),
      color: color?.trim() ? resolveColour(color) : undefined,
      icon: icon === undefined ? undefined : iconOrNone(icon),
    });
    const updated = (await store.listAreas()).find(({ id }) => id === area.id) ?? area;
    return `Updated area ${areaText(updated)}.`;
  },
});

const iconOrNone = (text: string) => (text.trim().toLowerCase() === "none" ? null : resolveIcon(text));

export const deleteArea = defineTool({
  name: "delete_area",
  title: "Delete area",
  description:
    "Delete an area and its projects. Its tasks are kept and move to the Inbox. It can't be undone.",
  kind: "delete",
  input: { area: areaField },
  async handler({ area: text }) {
    const area = await resolveArea(text);
    const [projects, tasks] = await Promise.all([store.listProjects(), store.listTasks()]);
    const own = projects.filter(({ areaId }) => areaId === area.id);
    const counts = taskCounts([area], own, tasks).areas.get(area.id)!;
    await store.deleteArea(area.id);
    return [
      `Deleted area ${area.name}.`,
      ...(own.length > 0 ? [`Deleted its projects: ${own.map(({ name }) => name).join(", ")}.`] : []),
      `${countOf(counts.tasks, "task")} moved to the Inbox.`,
    ].join(" ");
  },
});
