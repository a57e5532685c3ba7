import { REPEAT_LABEL } from "../domain/repeat.ts";
import { PRIORITY_LABEL, STATUS_LABEL } from "../domain/tasks.ts";
import type { Session, Surface, Task } from "../domain/types.ts";
import { addUse, agentUseLine, hasUse, NO_USE, sessionUse } from "../domain/usage.ts";
import { store } from "../store/facade.ts";
import { sessionCaller } from "./caller.ts";
import { numbered, reportText } from "./report-texts.ts";
import { restingTextOf, SESSION_STATUS_TEXT } from "./session-texts.ts";
import {
  dayText,
  doerName,
  durationText,
  joined,
  onOneLine,
  type PlaceNames,
  placeNames,
  plannedText,
  stampText,
} from "./texts.ts";

const RUNS_IN: Record<Surface, string> = {
  terminal: "a terminal",
  desktop: "the agent's desktop app",
  cloud: "the agent's cloud",
};

/** All there is to know about a task, for the agent that works on it. */
export async function taskText(task: Task): Promise<string> {
  const [names, { edges, tasks }, sessions, report, devices] = await Promise.all([
    placeNames(),
    neighboursOf(task),
    store.listSessions({ taskId: task.id }),
    store.latestReport(task.id),
    store.listDevices(),
  ]);
  const keyOf = (taskId: number) => tasks.find(({ id }) => id === taskId)?.key ?? `#${taskId}`;
  const waitsFor = edges.filter((edge) => edge.toTaskId === task.id).map((edge) => keyOf(edge.fromTaskId));
  const before = edges.filter((edge) => edge.fromTaskId === task.id).map((edge) => keyOf(edge.toTaskId));
  const latest = sessions[0];
  const reportIsLatest = report !== null && report.sessionId === latest?.id;

  const list = (title: string, items: string[]) => items.length > 0 && [title, ...numbered(items)].join("\n");
  const order = [
    waitsFor.length > 0 && `Waits for: ${waitsFor.join(", ")}`,
    before.length > 0 && `Before: ${before.join(", ")}`,
  ];
  return [
    facts(task, names, sessions),
    task.description ? `Description:\n${task.description}` : "Description: none",
    list("Done when:", task.doneWhen),
    list(
      "Sub-tasks:",
      task.subtasks.map(({ title, done }) => `[${done ? "x" : " "}] ${onOneLine(title)}`),
    ),
    order.filter(Boolean).join("\n"),
    latest &&
      !reportIsLatest &&
      joined([
        `Latest session: ${latest.id}`,
        restingTextOf(devices)(latest) ?? SESSION_STATUS_TEXT[latest.status],
        latest.note,
      ]),
    report && reportText(report, reportIsLatest ? "Latest report" : "Last report, from an earlier session"),
    joined([
      `Created ${stampText(task.createdAt)}`,
      `updated ${stampText(task.updatedAt)}`,
      task.completedAt && `done ${stampText(task.completedAt)}`,
    ]),
  ]
    .filter(Boolean)
    .join("\n\n");
}

async function neighboursOf({ id }: Task) {
  const all = await store.listEdges();
  const edges = all.filter(({ fromTaskId, toTaskId }) => fromTaskId === id || toTaskId === id);
  const ids = new Set(edges.flatMap(({ fromTaskId, toTaskId }) => [fromTaskId, toTaskId]));
  return { edges, tasks: await store.listTasks({ ids: [...ids] }) };
}

function facts(task: Task, names: PlaceNames, sessions: readonly Session[]): string {
  const planned = plannedText(task);
  const chosen = task.folder ? `${task.folder} (its own)` : names.projects.get(task.projectId ?? "")?.folder;
  // An agent at work stays where it is when its task moves.
  const own = sessions.find(({ id }) => id === sessionCaller()?.sessionId);
  const folder = own?.folder ?? chosen;
  const use = sessions.map(sessionUse).reduce(addUse, NO_USE);
  const named = (projectId: string) => `project ${names.project(projectId)} (${projectId})`;
  return [
    joined([task.key, task.title]),
    `Status: ${STATUS_LABEL[task.status]} · Priority: ${PRIORITY_LABEL[task.priority]}`,
    `Where: ${where(task, names)}`,
    task.relatedProjectId && `About: ${named(task.relatedProjectId)}, without being part of it`,
    (task.dueDate || planned) &&
      `Due: ${task.dueDate ? dayText(task.dueDate) : "none"} · Planned for: ${planned ?? "none"}`,
    task.repeat &&
      `Repeats: ${REPEAT_LABEL[task.repeat].toLowerCase()}; done, it comes back as a new task at its next date`,
    joined([`Estimate: ${durationText(task.estimateMin)}`, task.agent && doneBy(task.agent)]),
    task.labels.length > 0 && `Labels: ${task.labels.join(", ")}`,
    folder && `Folder: ${folder}`,
    task.runIn && `Sessions run in: ${RUNS_IN[task.runIn]}`,
    task.needs.length > 0 && `Needs on its computer: ${task.needs.join(", ")}`,
    hasUse(use) && `Agents used: ${agentUseLine(use)}`,
  ]
    .filter(Boolean)
    .join("\n");
}

function where({ projectId, areaId }: Task, names: PlaceNames): string {
  const project = names.projects.get(projectId ?? "");
  if (project) return `project ${project.name} (${project.id}) in ${names.area(project.areaId)}`;
  return areaId ? `area ${names.area(areaId)}` : "Inbox";
}

const doneBy = (doer: NonNullable<Task["agent"]>) =>
  doer === "human" ? "Done by: the user (human), never an agent session" : `Agent: ${doerName(doer)}`;
