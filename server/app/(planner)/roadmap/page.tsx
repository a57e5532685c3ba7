import { pack } from "../../../../ui/shell/packed.ts";
import { Roadmap } from "../../../../ui/views/roadmap/roadmap.tsx";
import { deviceConfig } from "../../../device/config.ts";
import { terminalName } from "../../../domain/computers.ts";
import { addDaysStr, mondayOf, toDateStr } from "../../../domain/dates.ts";
import { projectStats } from "../../../domain/project-targets.ts";
import { latestSessions } from "../../../domain/task-states.ts";
import { taskStates } from "../../../plan/planning.ts";
import { MODE } from "../../../process/mode.ts";
import { store } from "../../../store/facade.ts";
import { pagePlan } from "../../data/page-plan.ts";
import { type RoadmapData, roadmapItems, selectedProject } from "../../data/roadmap.ts";
import { taskContext } from "../../data/task-context.ts";
import { plannerGate } from "../../gate.ts";
import { type Query, textOf } from "../../query.ts";
import { getTranslation } from "../../translation.ts";

/** The two weeks before this one, this one and eleven more. */
const DAYS = 14 * 7;

export default async function RoadmapPage({ searchParams }: { searchParams: Query<"p" | "task"> }) {
  await plannerGate();
  const query = await searchParams;
  const now = new Date();
  const [projects, tasks, edges, sessions] = await Promise.all([
    pagePlan.projects(),
    pagePlan.tasks(),
    store.listEdges(),
    pagePlan.runs(),
  ]);
  const t = await getTranslation();
  const latest = latestSessions(sessions);
  const selected = selectedProject(projects, tasks, textOf(query.p));
  const own = tasks.filter(({ projectId }) => projectId === selected?.id);
  const states = await taskStates(own, tasks, latest, edges, now, t);
  const items = selected ? roadmapItems(selected.id, tasks, edges, states, latest) : [];
  return (
    <Roadmap
      initialKey={textOf(query.task)}
      data={pack<RoadmapData>({
        from: addDaysStr(toDateStr(mondayOf(now)), -14),
        days: DAYS,
        stats: projectStats(projects, tasks),
        selectedId: selected?.id ?? null,
        items,
        terminal:
          MODE === "desktop"
            ? t(terminalName(deviceConfig().terminal, process.platform))
            : t("a terminal on your computer"),
        waiting: sessions.filter(({ status }) => status === "finished").length,
        ctx: await taskContext(items.map(({ task }) => task)),
      })}
    />
  );
}
