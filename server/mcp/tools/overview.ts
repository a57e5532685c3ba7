import { AGENT_LABEL } from "../../domain/agents.ts";
import { isOpenTask, taskCounts } from "../../domain/counts.ts";
import { toDateStr } from "../../domain/dates.ts";
import { LIVE_STATUSES } from "../../domain/sessions.ts";
import type { Preference, Session, Task } from "../../domain/types.ts";
import { store } from "../../store/facade.ts";
import { isDueOn, isOverdue } from "../due.ts";
import { defineTool } from "../registry.ts";
import { restingTextOf } from "../session-texts.ts";
import {
  agendaEventLine,
  block,
  colourName,
  countOf,
  joined,
  nowLine,
  placeNames,
  preferencesText,
  projectLine,
  stampText,
  taskLines,
} from "../texts.ts";

export const getOverview = defineTool({
  name: "get_overview",
  title: "Get overview",
  description:
    "Today's date and time, the user's preferences for how they work, their areas and projects with their ids, what's overdue, due or planned today, today's calendar, and agent sessions waiting for review or running.",
  kind: "read",
  input: {},
  async handler() {
    const now = new Date();
    const today = toDateStr(now);
    const [names, tasks, events, finished, live, devices, preferences] = await Promise.all([
      placeNames(),
      store.listTasks(),
      store.occurrences(today, today),
      store.listSessions({ status: ["finished"] }),
      store.listSessions({ status: LIVE_STATUSES }),
      store.listDevices(),
      store.listPreferences().catch(() => []),
    ]);
    const areas = [...names.areas.values()];
    const projects = [...names.projects.values()];
    const counts = taskCounts(areas, projects, tasks);
    const open = tasks.filter(isOpenTask);
    const lines = (isWanted: (task: Task) => boolean) => taskLines(open.filter(isWanted), names);
    const isDueToday = (task: Task) => isDueOn(task, today);
    const keyOf = ({ taskId }: Session) => tasks.find(({ id }) => id === taskId)?.key ?? `#${taskId}`;

    const areaLines = areas.map(({ id, name, key, color }) =>
      joined([
        `${name} (id ${id}, key ${key}, ${colourName(color)})`,
        countOf(counts.areas.get(id)!.open, "open task"),
        countOf(counts.areas.get(id)!.projects, "project"),
      ]),
    );
    const projectLines = projects.map((project) =>
      projectLine(project, names, counts.projects.get(project.id)),
    );
    const loose = open.filter(({ areaId, projectId }) => !areaId && !projectId).length;
    const overdue = lines((task) => isOverdue(task, today));
    const planned = lines((task) => task.plannedDate === today && !isDueToday(task));
    const calendar = events.map((event) => agendaEventLine(event, names));
    const waiting = finished.map((session) =>
      joined([keyOf(session), `session ${session.id}`, session.note || "finished"]),
    );
    const restingText = restingTextOf(devices);
    const running = live.map((session) => {
      const since = `${AGENT_LABEL[session.agent]} since ${stampText(session.startedAt)}`;
      return joined([keyOf(session), `session ${session.id}`, since, restingText(session)]);
    });

    return [
      nowLine(now),
      preferencesPart(preferences),
      block("Areas", areaLines),
      block("Projects", projectLines),
      `Inbox: ${countOf(loose, "open task")} without an area`,
      block("Overdue", overdue),
      block("Due today", lines(isDueToday)),
      block("Planned for today", planned),
      block("Calendar today", calendar, "nothing scheduled"),
      block("Sessions waiting for the user's review", waiting),
      block("Sessions running", running),
    ].join("\n\n");
  },
});

/** Longer preferences would crowd out the plan. */
const PREFERENCES_SHOWN = 3000;

function preferencesPart(preferences: readonly Preference[]): string {
  if (preferences.length === 0) {
    return "The user's preferences: none saved yet. When they tell you how they like to work, offer to save it (update_preferences).";
  }
  const text = preferencesText(preferences, false);
  if (text.length > PREFERENCES_SHOWN) {
    return `The user's preferences: ${countOf(preferences.length, "preference")}. Read them with get_preferences before you plan, set dates or create tasks.`;
  }
  return `The user's preferences, for planning and creating tasks (with ids in get_preferences):\n${text}`;
}
