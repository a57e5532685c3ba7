import { orSilence } from "../../../../../account/silence.ts";
import { taskToRun } from "../../../../data/task-to-run.ts";
import { signInStep } from "../../../../gate.ts";

/** What decides where the task's agent can run, for the sheet that asks another computer. */
export const GET = orSilence(async (_: Request, { params }: { params: Promise<{ id: string }> }) => {
  if (await signInStep()) return new Response(null, { status: 401 });
  const task = await taskToRun(Number((await params).id));
  return Response.json(task, { headers: { "Cache-Control": "no-store" } });
});
