import { DRIVERS } from "../../../../../agents/drivers.ts";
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
import { hookSession, noteOwnQuestion } from "../../../../../sessions/signals.ts";
import { store } from "../../../../../store/facade.ts";

/** The agent gives up a little later than this. */
const WAIT = PERMISSION_HOLD_MS - 5_000;

/** An agent wants to use a tool: the user allows or refuses it here, or in the agent's terminal. */
export async function POST(request: Request, { params }: { params: Promise<{ id: string }> }) {
  const address = addressOf(request, (await params).id);
  const sessionId = address && (await hookCaller(request));
  if (!sessionId) return nothing();
  const { tool_name: tool, tool_input: input, session_id } = (await bodyOf(request, 262_144)) ?? {};
  const session = typeof tool === "string" && (await hookSession(sessionId, address.hookedId, session_id));
  if (!session) return nothing();
  const { hooks, ownQuestion } = DRIVERS[session.agent].sessions;
  hooks.noteRun();
  if (SESSION_TOOL_NAMES.includes(tool)) return decide({ behavior: "allow" });
  const question = ownQuestion(tool, input);
  if (question) {
    await noteOwnQuestion(session, question);
    return nothing();
  }
  const name = toolName(tool);
  const use = describeToolUse(name, input);
  if (!deviceConfig().remoteAnswers) {
    if (!hooks.tellOfPermissions) await store.addSessionEvent(sessionId, "permission", use);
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
