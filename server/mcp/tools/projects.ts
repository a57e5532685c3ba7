import { z } from "zod";
import { isOpenTask, taskCounts } from "../../domain/counts.ts";
import { STATUS_LABEL } from "../../domain/tasks.ts";
import type { TaskStatus } from "../../domain/types.ts";
import { saveProject } from "../../folders/projects.ts";
import { startsAfterWouldLoop } from "../../plan/loops.ts";
import { nextReadyTask } from "../../plan/planning.ts";
import { store } from "../../store/facade.ts";
import { agentField, areaField, dateField, nameField, PALETTE_NAMES, projectField } from "../fields.ts";
import { areaName, checkFolder, resolveArea, resolveProject } from "../lookups.ts";
import { clearable, readDay, resolveColour } from "../readers.ts";
import { refuse } from "../refusal.ts";
import { defineTool } from "../registry.ts";
import { block, dayText, joined, placeNames, projectLine, taskLines } from "../texts.ts";

export const listProjects = defineTool({
  name: "list_projects",
  title: "List projects",
  description: "Projects with their area, progress, target date, agent and folder.",
  kind: "read",
  input: { area: areaField.describe("Only projects in this area").optional() },
  async handler({ area: text }) {
    const area = text === undefined ? null : await resolveArea(text);
    const [names, tasks] = await Promise.all([placeNames(), store.listTasks()]);
    const projects = [...names.projects.values()];
    const counts = taskCounts([], projects, tasks).projects;
    const lines = projects
      .filter(({ areaId }) => !area || areaId === area.id)
      .map((project) => projectLine(project, names, counts.get(project.id)));
    return lines.join("\n") || (area ? `No projects in ${area.name}.` : "No projects yet.");
  },
});

const OPEN_GROUPS: TaskStatus[] = ["review", "progress", "todo", "backlog"];
const ALL_GROUPS: TaskStatus[] = [...OPEN_GROUPS, "done", "canceled"];

export const getProject = defineTool({
  name: "get_project",
  title: "Get project",
  description:
    "A project's details and its tasks in roadmap order, grouped by status, plus the next task that is ready.",
  kind: "read",
  input: {
    project: projectField,
    include_done: z.boolean().describe("Also list done and canceled tasks").optional(),
  },
  async handler({ project: text, include_done: withClosed }) {
    const project = await resolveProject(text);
    const [names, tasks, next] = await Promise.all([
      placeNames(),
      store.listTasks({ projectId: project.id }),
      nextReadyTask(project.id),
    ]);
    const groups = (withClosed ? ALL_GROUPS : OPEN_GROUPS).flatMap((status) => {
      const ofStatus = tasks.filter((task) => task.status === status);
      return ofStatus.length > 0 ? [block(STATUS_LABEL[status], taskLines(ofStatus, names))] : [];
    });
    const closed = tasks.filter((task) => !isOpenTask(task)).length;
    return [
      projectLine(project, names, taskCounts([], [project], tasks).projects.get(project.id)),
      project.startDate && `Started ${dayText(project.startDate)}`,
      ...(groups.length > 0 ? groups : ["No open tasks."]),
      !withClosed && closed > 0 && `(${closed} done or canceled tasks hidden)`,
      next && joined([`Next ready task: ${next.key}`, next.title]),
    ]
      .filter(Boolean)
      .join("\n\n");
  },
});

export const createProject = defineTool({
  name: "create_project",
  title: "Create project",
  description: "Add a project to an area. Color defaults to the area's color.",
  kind: "create",
  input: {
    name: nameField,
    area: areaField,
    color: z.string().describe(`${PALETTE_NAMES}, or a hex color`).optional(),
    start_date: dateField.describe("Defaults to today").optional(),
    target_date: dateField.describe("When it should be finished").optional(),
    folder: z
      .string()
      .describe("Absolute path of the folder agent sessions work in on this computer, for code projects")
      .optional(),
    agent: agentField.describe("Default agent for the project's tasks").optional(),
    starts_after: projectField.describe("Another project that must be finished first").optional(),
  },
  async handler(input) {
    const now = new Date();
    if (!input.name.trim()) refuse("A project needs a name.");
    const area = await resolveArea(input.area);
    const folder = clearable(input.folder, (text) => text.trim());
    checkFolder(folder);
    const after = input.starts_after === undefined ? undefined : await resolveProject(input.starts_after);
    const [color, targetDate, startDate] = [
      clearable(input.color, resolveColour),
      readDay(input.target_date, now),
      readDay(input.start_date, now),
    ];
    const project = await store.createProject({
      name: input.name.trim(),
      areaId: area.id,
      folder,
      agent: input.agent,
      color,
      targetDate,
    });
    if (startDate || after) {
      await store.updateProject(project.id, { startDate: startDate ?? undefined, afterProjectId: after?.id });
    }
    const names = await placeNames();
    return `Created project ${projectLine(names.projects.get(project.id) ?? project, names)}.`;
  },
});

export const updateProject = defineTool({
  name: "update_project",
  title: "Update project",
  description:
    'Change a project: rename, move to another area (its tasks move along), color ("area" to use the area\'s color), dates, folder, agent, or which project it starts after. Pass null to clear a field.',
  kind: "write",
  input: {
    project: projectField,
    name: nameField.optional(),
    area: areaField.describe("Move the project and its tasks to this area").optional(),
    color: z.string().describe(`${PALETTE_NAMES}, a hex color, or "area"`).optional(),
    start_date: dateField.nullable().optional(),
    target_date: dateField.nullable().optional(),
    folder: z
      .string()
      .nullable()
      .describe("Absolute folder path for agent sessions on this computer")
      .optional(),
    agent: agentField.nullable().optional(),
    starts_after: projectField
      .nullable()
      .describe("A project that must be finished first, or null for none")
      .optional(),
  },
  async handler(input) {
    const now = new Date();
    const project = await resolveProject(input.project);
    if (input.name !== undefined && !input.name.trim()) refuse("The name can't be empty.");
    const folder = clearable(input.folder, (text) => text.trim());
    checkFolder(folder);
    await saveProject(project.id, {
      name: input.name?.trim(),
      areaId: input.area === undefined ? undefined : (await resolveArea(input.area)).id,
      color: input.color === undefined ? undefined : colourOrArea(input.color),
      startDate: readDay(input.start_date, now),
      targetDate: readDay(input.target_date, now),
      folder,
      agent: input.agent,
      afterProjectId: await projectBefore(project, input.starts_after),
    });
    const names = await placeNames();
    return `Updated ${projectLine(names.projects.get(project.id) ?? project, names)}.`;
  },
});

const colourOrArea = (text: string) => (text.trim().toLowerCase() === "area" ? null : resolveColour(text));

async function projectBefore(project: { id: string; name: string }, text: string | null | undefined) {
  if (typeof text !== "string") return text;
  const after = await resolveProject(text);
  if (await startsAfterWouldLoop(project.id, after.id)) {
    refuse(`${project.name} can't start after ${after.name}: they would wait for each other.`);
  }
  return after.id;
}

export const deleteProject = defineTool({
  name: "delete_project",
  title: "Delete project",
  description:
    "Delete a project. Its tasks are kept in the project's area without a project. It can't be undone.",
  kind: "delete",
  input: { project: projectField },
  async handler({ project: text }) {
    const project = await resolveProject(text);
    const [tasks, area] = await Promise.all([store.listTasks({ projectId: project.id }), areaName(project)]);
    await store.deleteProject(project.id);
    const stay = tasks.length === 1 ? "task stays" : "tasks stay";
    return `Deleted project ${project.name}. ${tasks.length} ${stay} in ${area}.`;
  },
});
