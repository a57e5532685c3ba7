import { HOOK_KINDS, type Signal } from "../../../../../agents/heard.ts";
import { holdsPermission } from "../../../../../sessions/asks.ts";
import { addressOf, bodyOf, hookCaller, nothing } from "../../../../../sessions/hook-request.ts";
import { recordSignal } from "../../../../../sessions/signals.ts";

/** Their bodies are read: what the user writes to an agent never reaches the server. */
const TELLING: readonly Signal[] = ["stop", "failure", "notify", "turn", "start"];

export async function POST(request: Request, { params }: { params: Promise<{ id: string }> }) {
  const address = addressOf(request, (await params).id);
  const kind = HOOK_KINDS.find((one) => one === new URL(request.url).searchParams.get("kind"));
  if (!address || !kind) return new Response(null, { status: 400 });
  const sessionId = await hookCaller(request);
  if (!sessionId) return nothing();
  const isRead = TELLING.includes(kind) || (kind === "tool" && holdsPermission(sessionId));
  // With a tool comes all that it read or printed.
  const longest = kind === "tool" ? 1_048_576 : 65_536;
  const payload = (isRead && (await bodyOf(request, longest))) || {};
  await recordSignal({ sessionId, hookedId: address.hookedId, kind, payload }).catch((failure) =>
    console.error("[ombrisk] session signal", failure),
  );
  return nothing();
}
