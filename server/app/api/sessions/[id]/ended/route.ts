import { addressOf, bodyOf, hookCaller, nothing } from "../../../../../sessions/hook-request.ts";
import { noteEnded } from "../../../../../sessions/signals.ts";

/** Claude Code also tells of these, and goes on in the same terminal. */
const GOES_ON = ["clear", "resume"];

export async function POST(request: Request, { params }: { params: Promise<{ id: string }> }) {
  const address = addressOf(request, (await params).id);
  const sessionId = address && (await hookCaller(request));
  if (!sessionId) return nothing();
  const { reason } = (await bodyOf(request, 65_536)) ?? {};
  if (!GOES_ON.includes(String(reason))) {
    await noteEnded(sessionId, address.hookedId).catch((failure) =>
      console.error("[ombrisk] session end", failure),
    );
  }
  return nothing();
}
