import { orSilence } from "../../../account/silence.ts";
import { paletteTasks } from "../../data/shell.ts";
import { signInStep } from "../../gate.ts";

/** The tasks that the command palette searches. */
export const GET = orSilence(async () => {
  if (await signInStep()) return new Response(null, { status: 401 });
  return Response.json(await paletteTasks(), { headers: { "Cache-Control": "no-store" } });
});
