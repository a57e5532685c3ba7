import { addDaysStr, toDateStr } from "../../server/domain/dates.ts";
import { parseQuickAdd } from "../../server/domain/parse.ts";
import { planTimeBlocks } from "../../server/domain/planner.ts";
import { latestSessions, statesByTask } from "../../server/domain/task-states.ts";
import { store } from "../../server/store/facade.ts";
import type { Measurements } from "../bench.ts";

const measurements: Measurements = async () => {
  const now = new Date(`${toDateStr(new Date())}T08:00`);
  const today = toDateStr(now);
  const tasks = await store.listTasks();
  const sessions = await store.listSessions();
  const settings = await store.getSettings();
  const edges = await store.listEdges();
  const latest = latestSessions(sessions);
  const events = await store.occurrences(today, addDaysStr(today, 168));
  const open = () => tasks.filter((task) => task.status !== "done");
  const plan = (days: number) => () => planTimeBlocks({ tasks, sessions, settings, events, now, days });
  const line = "Write report tomorrow at 10 !high #work @site for 90 min";
  return [
    { name: "two weeks of time blocks", run: plan(14), least: open },
    { name: "the timeline's time blocks", run: plan(168), least: open },
    {
      name: "every task's state",
      run: () => statesByTask(tasks, tasks, latest, edges, new Map(), now),
      least: () => tasks.map((task) => task.status),
    },
    { name: "a typed line", run: () => parseQuickAdd(line, now), least: () => line.split(" ") },
  ];
};

export default measurements;
