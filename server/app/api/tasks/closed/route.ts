import { orSilence } from "../../../../account/silence.ts";
import { isOpenTask } from "../../../../domain/counts.ts";
import { store } from "../../../../store/facade.ts";
import { taskContext } from "../../../data/task-context.ts";
import { groupByStatus } from "../../../data/task-lists.ts";
import { signInStep } from "../../../gate.ts";

/** The closed tasks of an area, of its to-dos or of a project, for a list that is unfolded. */
export const GET = orSilence(async ({ url }: Request) => {
  if (await signInStep()) return new Response(null, { status: 401 });
  const asked = new URL(url).searchParams;
  const [areaId, projectId] = [asked.get("area"), asked.get("project")];
  const tasks = await store.listTasks({
    ...(areaId !== null && { areaId }),
    ...(projectId !== null && { projectId: projectId || null }),
  });
  const closed = tasks.filter((task) => !isOpenTask(task));
  const { sessions, sessionEvents } = await taskContext(closed);
  const answer = { groups: groupByStatus(closed), sessions, sessionEvents };
  return Response.json(answer, { headers: { "Cache-Control": "no-store" } });
});
