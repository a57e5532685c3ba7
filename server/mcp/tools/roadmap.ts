import { z } from "zod";
import { newPlaces } from "../../domain/order.ts";
import type { Task } from "../../domain/types.ts";
import { edgeWouldLoop } from "../../plan/loops.ts";
import { nextReadyTask } from "../../plan/planning.ts";
import { store, together } from "../../store/facade.ts";
import { untilCurrent } from "../../store/outdated.ts";
import { projectField, taskKeyField } from "../fields.ts";
import { resolveProject, taskByKey } from "../lookups.ts";
import { refuse } from "../refusal.ts";
import { defineTool } from "../registry.ts";
import { taskText } from "../task-text.ts";
import { joined } from "../texts.ts";

export const reorderTasks = defineTool({
  name: "reorder_tasks",
  title: "Reorder project tasks",
  description:
    "Set the order of a project's tasks (the roadmap order). List the tasks that should come first, in order; the rest keep their order after them.",
  kind: "write",
  input: { project: projectField, order: z.array(taskKeyField).min(1) },
  async handler({ project: text, order }) {
    const project = await resolveProject(text);
    return untilCurrent(async () => {
      const tasks = await store.listTasks({ projectId: project.id });
      const byKey = new Map(tasks.map((task) => [task.key.toUpperCase(), task]));
      const first = order.map(
        (key) => byKey.get(key.trim().toUpperCase()) ?? refuse(`${key} is not a task in ${project.name}.`),
      );
      const ordered = [...new Set([...first, ...tasks])];
      const writes = newPlaces(ordered, ({ sortOrder }) => sortOrder).map(
        ({ row: { id, sortOrder }, place }) =>
          ["updateTask", id, { sortOrder: place }, { sortOrder }] as const,
      );
      await together(...writes);
      const lines = ordered.map(({ key, title }, index) => `${index + 1}. ${joined([key, title])}`);
      return [`New order in ${project.name}:`, ...lines].join("\n");
    });
  },
});

export const connectTasks = defineTool({
  name: "connect_tasks",
  title: "Make a task wait for another",
  description:
    "Make one task wait for another in the same project (a dependency, drawn as an arrow on the Timeline): it's ready to work on once the other is done, or handed back for review unless that hand-back was partial or blocked. It only orders the work: nothing starts by itself. get_next_task and get_project follow it.",
  kind: "create",
  input: {
    from: taskKeyField.describe("The task that comes first"),
    to: taskKeyField.describe("The task that waits for it"),
  },
  async handler(input) {
    const [from, to] = await bothTasks(input);
    if (from.id === to.id) refuse("A task can't wait for itself.");
    if (!from.projectId || from.projectId !== to.projectId) {
      refuse("Both tasks have to be in the same project.");
    }
    if (await edgeWouldLoop(from.id, to.id)) {
      refuse(`${from.key} already waits for ${to.key}, so this would make a loop.`);
    }
    await store.createEdge(from.id, to.id);
    return `${to.key} waits for ${from.key}.`;
  },
});

export const disconnectTasks = defineTool({
  name: "disconnect_tasks",
  title: "Remove a dependency",
  description: "Stop one task waiting for another.",
  kind: "delete",
  input: { from: taskKeyField, to: taskKeyField },
  async handler(input) {
    const [from, to] = await bothTasks(input);
    const edges = await store.listEdges();
    const edge = edges.find(({ fromTaskId, toTaskId }) => fromTaskId === from.id && toTaskId === to.id);
    if (!edge) refuse(`${to.key} doesn't wait for ${from.key}.`);
    await store.deleteEdge(edge.id);
    return `${to.key} no longer waits for ${from.key}.`;
  },
});

const bothTasks = ({ from, to }: { from: string; to: string }): Promise<[Task, Task]> =>
  Promise.all([taskByKey(from), taskByKey(to)]);

export const getNextTask = defineTool({
  name: "get_next_task",
  title: "Get next task",
  description:
    "The next task in a project that is ready to be worked on (the tasks it waits for are finished).",
  kind: "read",
  input: { project: projectField },
  async handler({ project: text }) {
    const project = await resolveProject(text);
    const task = await nextReadyTask(project.id);
    return task ? taskText(task) : `Nothing in ${project.name} is ready right now.`;
  },
});
