import { processWide } from "../device/process-wide.ts";
import { store } from "../store/facade.ts";

/** For each ask that a call of its agent waits on here, what makes that call look at it again. */
const askWaiters = processWide("ask-waiters", () => new Map<string, () => void>());

/** Takes an agent's question back: it is asked again in the agent's terminal. */
export async function withdrawAsk(askId: string): Promise<void> {
  await store.settleAsk(askId, "withdrawn");
  askWaiters.get(askId)?.();
}
