import { deviceConfig } from "../../../../../device/config.ts";
import { SESSION_TOOL_NAMES } from "../../../../../domain/session-tools.ts";
import {
  describeToolUse,
  holdPermission,
  logAnswer,
  openAsk,
  PERMISSION_HOLD_MS,
  toolName,
} from "../../../../../sessions/asks.ts";
import { addressOf, bodyOf, hookCaller, nothing } from "../../../../../sessions/hook-request.ts";
import { noteOwnQuestion, permissionAsked } from "../../../../../sessions/signals.ts";
import { store } from "../../../../../store/facade.ts";

/** The agent gives up a little later than this. */
const WAIT = PERMISSION_HOLD_MS - 5_000;

/** An agent wants to use a tool: the user allows or refuses it here, or in the agent's terminal. */
export async function POST(request: Request, { params }: { params: Promise<{ id: string }> }) {
  const address = addressOf(request, (await params).id);
  const sessionId = address && (await hookCaller(request));
  if (!sessionId) return nothing();
  const payload = (await bodyOf(request, 262_144)) ?? {};
  const asked = await permissionAsked({ sessionId, hookedId: address.hookedId, payload });
  if (!asked?.tool) return nothing();
  const { session, tool, need } = asked;
  if (SESSION_TOOL_NAMES.includes(tool.name)) return decide({ behavior: "allow" });
  if (typeof need === "object") {
    await noteOwnQuestion(session, need.question);
    return nothing();
  }
  const name = toolName(tool.name);
  const use = describeToolUse(name, tool.input);
  if (!deviceConfig().remoteAnswers) {
    if (need) await store.addSessionEvent(sessionId, need, use);
    return nothing();
  }

  const ask = await openAsk(session, "permission", use, name, PERMISSION_HOLD_MS);
  if (!ask) return nothing();
  const answer = await holdPermission(sessionId, ask, WAIT, request.signal);
  if (!answer) {
    await store.settleAsk(ask.id, request.signal.aborted ? "withdrawn" : "expired").catch(() => {});
    return nothing();
  }
  await logAnswer(session, ask, answer);
  return decide(
    answer === "allow"
      ? { behavior: "allow" }
      : /* not translated */ { behavior: "deny", message: "The user refused this in Tavrenly." },
  );
}

const decide = (decision: object) =>
  Response.json({ hookSpecificOutput: { hookEventName: "PermissionRequest", decision } });
