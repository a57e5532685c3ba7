import { isUuid } from "../../device/random-id.ts";
import { matches, readJson, recordOf, recordsOf } from "../../domain/json.ts";
import { toolOf, type Unheard } from "../heard.ts";
import { runCommand } from "../process.ts";
import { lastOf } from "./conversations.ts";

export const locks = null;
export const turns = null;

/** A conversation that is resumed may still be open in an earlier terminal, too. Before 2.1.145 it can't tell. */
export async function programs(tool: string) {
  const list = readJson(await runCommand(`${tool} agents --json`));
  if (!Array.isArray(list)) return null;
  const open = recordsOf(list)
    .filter(({ sessionId }) => isUuid(sessionId))
    .map(({ pid, startedAt, sessionId, name, status, kind }) => ({
      // The system gives the number of a program that has ended to another one.
      program: `${pid} ${startedAt}`,
      startedAt: Number(startedAt),
      conversation: String(sessionId),
      name: String(name),
      status: String(status),
      isInBackground: kind === "background",
    }));
  // One that is told in a way unknown here might be any.
  if (open.length < list.length) return null;
  return open.sort((one, other) => other.startedAt - one.startedAt);
}

export async function isOpen(conversation: string, tool: string): Promise<boolean | string> {
  const open = (await programs(tool))?.filter((one) => one.conversation === conversation) ?? [];
  // Its agent would lose its access to the planner, though no terminal opens for it.
  if (open.some(({ isInBackground }) => isInBackground)) {
    return "Claude Code has this conversation in the background. Open it there with the command claude agents.";
  }
  return open.length > 0;
}

/** No hook tells of a turn that its user stopped, nor of a tool allowed in the terminal before that has run. */
export function unheard(conversation: string | null): Unheard | null {
  const last = lastOf(conversation, ["user", "assistant", "call-started", "turn_duration"]);
  if (!last) return null;
  const { type, subtype, name, input, message, pendingBackgroundAgentCount: agents } = last;
  const at = Date.parse(String(last.timestamp));
  if (type === "call-started") return { at, kind: "tool", tool: toolOf(name, input) };
  const texts = recordsOf(recordOf(message)?.content).map(({ text }) => text);
  const isStopped = texts.some((text) => matches(text, /^\[Request interrupted by user/));
  return isStopped || (subtype && !agents) ? { at, kind: "stop" } : null;
}
