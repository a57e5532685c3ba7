import { orSilence } from "../../../../../account/silence.ts";
import { taskWork } from "../../../../data/task-context.ts";
import { signInStep } from "../../../../gate.ts";

/** What agents did on a task, for its open panel. */
export const GET = orSilence(async (_: Request, { params }: { params: Promise<{ id: string }> }) => {
  if (await signInStep()) return new Response(null, { status: 401 });
  const work = await taskWork(Number((await params).id));
  return Response.json(work, { headers: { "Cache-Control": "no-store" } });
});
