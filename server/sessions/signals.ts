import { processWide } from "../device/process-wide.ts";
import { AGENT_LABEL } from "../domain/agents.ts";
import { attentionOf } from "../domain/attention.ts";
import { oneLine } from "../domain/text.ts";
import { knownAttention } from "../store/attention.ts";
import { store } from "../store/facade.ts";

/** The program through which each session's agent was last heard. Some name it with every request. */
const clients = processWide("session-clients", () => new Map<string, string>());

/** Keeps which program a session's agent runs in, as the program names itself. */
export async function noteClient(sessionId: string, name: unknown, version: unknown): Promise<void> {
  const client = `${oneLine(name, 80)} ${oneLine(version, 40)}`.trim();
  if (!client || clients.get(sessionId) === client) return;
  clients.set(sessionId, client);
  const text = `Connected from ${client}`;
  const events = await store.sessionEvents(sessionId);
  if (events.findLast(({ kind }) => kind === "connected")?.text === text) return;
  await store.addSessionEvent(sessionId, "connected", text);
}

/** An agent that uses its tools no longer waits for the user. Its questions still do. */
export async function noteAgentActivity(sessionId: string): Promise<void> {
  let attention = knownAttention(sessionId);
  if (attention === undefined) attention = attentionOf(await store.sessionEvents(sessionId))?.kind;
  if (!attention || attention === "question") return;
  const session = await store.getSession(sessionId);
  if (!session) return;
  await store.addSessionEvent(sessionId, "working", `${AGENT_LABEL[session.agent]} is working again`);
}
