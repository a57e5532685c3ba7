import { AGENT_LABEL } from "../domain/agents.ts";
import type { Agent } from "../domain/types.ts";

/** Why an agent stopped, as far as it changes what the user does next. */
export type IssueKind = "capacity" | "limit" | "locked" | "error";

const WHAT_TO_DO: Record<IssueKind, (agent: string) => string> = /* translated */ {
  capacity: (agent) =>
    `${agent}'s selected model is at capacity. In its existing terminal, use /model to choose another available model, then retry, or wait and retry later.`,
  limit: (agent) =>
    `${agent} stopped at a usage or billing limit. Check its existing terminal for the reset time or account action, then retry.`,
  locked: (agent) =>
    `${agent}'s conversation is open elsewhere. Close the other view of this conversation, then retry in its existing terminal.`,
  error: (agent) =>
    `${agent} stopped on an error. Check its existing terminal, resolve the error, then retry.`,
};

/** What an agent's error means, by the code and the message it came with. */
export function sessionIssue(code: unknown, message: unknown): IssueKind {
  const name = typeof code === "string" ? code.toLowerCase().replace(/[_-]/g, "") : "";
  const text = typeof message === "string" ? message.toLowerCase() : "";
  if (
    /^(serveroverloaded|modelcapacity|overloaded|overloadederror)$/.test(name) ||
    /selected model is at capacity|server is overloaded|api error: 529/.test(text)
  ) {
    return "capacity";
  }
  if (/ratelimit|usagelimit|billing|quotaexceeded/.test(name)) return "limit";
  if (
    /threadlocked|conversationlocked|threadinuse/.test(name) ||
    text.includes("conversation is open in another app")
  ) {
    return "locked";
  }
  return "error";
}

/** The session event that tells the user what to do in the agent's terminal. */
export function issueEvent(agent: Agent, kind: string): { kind: IssueKind; text: string } {
  const known = Object.hasOwn(WHAT_TO_DO, kind) ? (kind as IssueKind) : "error";
  return { kind: known, text: WHAT_TO_DO[known](AGENT_LABEL[agent]) };
}
