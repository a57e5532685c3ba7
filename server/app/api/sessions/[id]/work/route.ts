import { orSilence } from "../../../../../account/silence.ts";
import { sessionWork } from "../../../../data/sessions-page.ts";
import { signInStep } from "../../../../gate.ts";

/** What an agent did and reported in a session, for its open pane. */
export const GET = orSilence(async (_: Request, { params }: { params: Promise<{ id: string }> }) => {
  if (await signInStep()) return new Response(null, { status: 401 });
  const work = await sessionWork((await params).id);
  return Response.json(work, { headers: { "Cache-Control": "no-store" } });
});
