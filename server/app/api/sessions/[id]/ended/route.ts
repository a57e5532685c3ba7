import { addressOf, bodyOf, hookCaller, nothing } from "../../../../../sessions/hook-request.ts";
import { followToNext, goesOnWithout } from "../../../../../sessions/living.ts";
import { noteEnded } from "../../../../../sessions/signals.ts";

/** Claude Code also tells of these, and goes on in the same terminal. */
const GOES_ON = ["clear", "resume"];

export async function POST(request: Request, { params }: { params: Promise<{ id: string }> }) {
  const address = addressOf(request, (await params).id);
  const sessionId = address && (await hookCaller(request));
  if (!sessionId) return nothing();
  const { reason, session_id: left } = (await bodyOf(request, 65_536)) ?? {};
  const end = async () => {
    if (await goesOnWithout(sessionId, left)) return;
    // Whoever resumed the session meanwhile has given it another token.
    if (await hookCaller(request)) await noteEnded(sessionId, address.hookedId);
  };
  const log = (failure: unknown) => console.error("[ombrisk] session end", failure);
  // It only goes on once it has this answer.
  if (GOES_ON.includes(String(reason))) followToNext(sessionId).catch(log);
  else await end().catch(log);
  return nothing();
}
