import type { ActionResult, Agent } from "../domain/types.ts";
import { DRIVERS } from "./driver.ts";
import { cliBinary } from "./tools.ts";

/** Opens a terminal in which the agent signs in to the account. Answers why it couldn't, or null. */
type OpenLogin = (agent: Agent) => Promise<string | null>;

type Connected = ActionResult & {
  /** Whether the agent's sign-in has opened. */
  opened?: boolean;
};

/**
 * Registers the MCP server with the agent, for all that the user does with it: this computer's with its token, or with
 * `openLogin` the account's, where the agent signs in.
 */
export async function connectAgent(agent: Agent, openLogin?: OpenLogin): Promise<Connected> {
  const { connect, signIn } = DRIVERS[agent].settings;
  const connected = await connect(cliBinary(agent), Boolean(openLogin));
  if (!connected.ok || !openLogin) return connected;
  const opened = (await openLogin(agent)) === null;
  return { ok: true, message: opened ? signIn.opened : signIn.byHand, opened };
}
