import { orSilence } from "../../../../account/silence.ts";
import { readPatch } from "../../../../device/diffs.ts";
import { signInStep } from "../../../gate.ts";

/** The patch of a finished session, as text: it may hold anything, and stays on the computer that made it. */
export const GET = orSilence(async (_request: Request, { params }: { params: Promise<{ id: string }> }) => {
  if (await signInStep()) return new Response(null, { status: 401 });
  const patch = readPatch((await params).id);
  if (patch === null) return new Response(null, { status: 404 });
  return new Response(patch, {
    headers: { "Content-Type": "text/plain; charset=utf-8", "Cache-Control": "no-store" },
  });
});
