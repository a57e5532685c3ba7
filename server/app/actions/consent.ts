import { supabase } from "../../account/connection.ts";
import { isLoopbackCallback, isRegistered, isRequestId, mayFollow } from "../../account/return-address.ts";
import { isUuid } from "../../device/random-id.ts";
import type { ActionResult } from "../../domain/types.ts";
import { MODE } from "../../process/mode.ts";
import { store } from "../../store/facade.ts";
import { refuse } from "./guard.ts";

const INVALID = "That sign-in request isn't valid.";

/** What people read of the words in which the service refuses a request. */
const reasonOf = (message: string) =>
  /expired|not found|cannot be processed/i.test(message)
    ? "That sign-in request has expired or was already used. Start connecting the agent again."
    : message;

export type Approval = ActionResult & {
  /** Where the sign-in goes back to. */
  url?: string;
  login?: string;
  /** Whether the agent waits for it on the computer where the browser is. */
  local?: boolean;
};

/** `held` is where the sign-in goes back to when the service let the agent through already. */
export async function approveAgentAction(id: string, held: string | null): Promise<Approval> {
  if (MODE !== "web" || !isRequestId(id)) return refuse(INVALID);
  // The desktop, which has this action too, doesn't carry the cloud's client.
  const { accountRows } = await import("../../account/client.ts");
  const { data: approved, error } = await accountRows().rpc("approve_agent_login", { request_id: id });
  if (error) return refuse(reasonOf(error.message));
  const { redirect_uri: registered, login } = approved ?? {};
  if (typeof registered !== "string" || typeof login !== "string") {
    return refuse("That sign-in request has expired. Start connecting the agent again.");
  }

  let url: unknown = held;
  if (!held) {
    const { oauth } = (await supabase()).auth;
    const answer = await oauth.approveAuthorization(id, { skipBrowserRedirect: true });
    if (answer.error) return refuse(reasonOf(answer.error.message || "Tavrenly couldn't approve it."));
    url = answer.data?.redirect_url;
  }
  if (!isRegistered(url, registered)) {
    return refuse("That agent's address doesn't match its request. Start connecting it again.");
  }
  return { ok: true, url, login, local: isLoopbackCallback(url) };
}

export type Connection = "connected" | "waiting" | "ended";

/** Whether the agent has taken up the login that it was allowed. */
export async function agentConnectionAction(login: string): Promise<Connection> {
  if (MODE !== "web" || !isUuid(login)) return "ended";
  const agents = await store.listConnectedAgents().catch(() => {
    throw new Error("Tavrenly couldn't check the connection. Try again.");
  });
  const agent = agents.find(({ id }) => id === login);
  if (!agent) return "ended";
  return agent.claimedAt ? "connected" : "waiting";
}

/** With `held` the service has let the agent through already: it just gets no answer. */
export async function denyAgentAction(id: string, held: boolean): Promise<ActionResult> {
  if (MODE !== "web" || !isRequestId(id)) return refuse(INVALID);
  const denied = { ok: true, message: "Not connected. You can close this tab." };
  if (held) return denied;
  const { oauth } = (await supabase()).auth;
  const { data } = await oauth.denyAuthorization(id, { skipBrowserRedirect: true });
  return mayFollow(data?.redirect_url) ? { ...denied, redirect: data.redirect_url } : denied;
}
