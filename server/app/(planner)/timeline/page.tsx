import { pack } from "../../../../ui/shell/packed.ts";
import { Timeline } from "../../../../ui/views/timeline/timeline.tsx";
import { toDateStr, toStamp } from "../../../domain/dates.ts";
import { axisStart, DAYS } from "../../../domain/day-axis.ts";
import { drawnOf } from "../../../domain/spans.ts";
import { latestSessions } from "../../../domain/task-states.ts";
import { workdayMinutes } from "../../../domain/timeline.ts";
import { dayLoads, taskStates } from "../../../plan/planning.ts";
import { store } from "../../../store/facade.ts";
import { pagePlan } from "../../data/page-plan.ts";
import { dayOf } from "../../data/planning-pages.ts";
import { taskContext } from "../../data/task-context.ts";
import { type TimelineData, type TimelineFrame, timelineTasks, zoomOf } from "../../data/timeline.ts";
import { plannerGate } from "../../gate.ts";
import { type Query, textOf } from "../../query.ts";
import { getTranslation } from "../../translation.ts";

type Props = { searchParams: Query<"at" | "from" | "zoom" | "dw" | "task"> };

export default async function TimelinePage({ searchParams }: Props) {
  await plannerGate();
  const query = await searchParams;
  const now = new Date();
  const focus = dayOf(query.at) ?? dayOf(query.from);
  const from = axisStart(focus ?? toDateStr(now));
  const key = textOf(query.task);

  const [tasks, sessions, edges, settings] = await Promise.all([
    pagePlan.tasks(),
    pagePlan.runs(),
    store.listEdges(),
    store.getSettings(),
  ]);
  const latest = latestSessions(sessions);
  const named = (key && tasks.find((task) => task.key === key)) || null;
  const shown = timelineTasks(tasks, sessions, edges, from, toStamp(now));
  const [states, loads, ctx] = await Promise.all([
    taskStates(shown.tasks, tasks, latest, edges, now, await getTranslation()),
    dayLoads(tasks, [...latest.values()], from, DAYS, now),
    taskContext(named ? [...shown.tasks, named] : shown.tasks),
  ]);
  return (
    <Timeline
      initialKey={key}
      frame={pack<TimelineFrame>({
        from,
        focus,
        zoom: zoomOf(textOf(query.zoom), textOf(query.dw)),
        named,
        ctx,
      })}
      data={pack<TimelineData>({
        ...shown,
        tasks: shown.tasks.map(drawnOf),
        edges,
        states: shown.tasks.map(({ id }) => states[id]!),
        loads,
        dayMinutes: workdayMinutes(settings),
      })}
    />
  );
}
