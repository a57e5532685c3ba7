import { readRequestBody } from "@modelcontextprotocol/server";
import { runAsAgent } from "../account/agent-token.ts";
import { authState } from "../account/connection.ts";
import { signInGuideUrl } from "../account/service.ts";
import { orSilence } from "../account/silence.ts";
import { DRIVERS } from "../agents/driver.ts";
import { hasSessionToken, type Principal, tokenOf } from "../device/tokens.ts";
import { AGENTS } from "../domain/agents.ts";
import { readJson, recordOf } from "../domain/json.ts";
import { MODE } from "../process/mode.ts";
import { authorizeHook } from "../sessions/authorize.ts";
import { noteClient } from "../sessions/signals.ts";
import { withCaller } from "./caller.ts";
import { mcp } from "./server.ts";

/** Answers an agent's request, for whoever its token says it comes from. */
export const answerAgent = orSilence((request: Request) =>
  MODE === "web" ? answerAsAccount(request) : answerHere(request),
);

async function answerHere(request: Request): Promise<Response> {
  const caller = await authorizeMcp(request);
  if (caller instanceof Response) return caller;
  if (caller.kind === "session" && request.method === "POST") {
    const client = await clientOf(request.clone()).catch(() => null);
    if (client) await noteClient(caller.sessionId, client.name, client.version).catch(() => {});
  }
  return answerTo(caller, request);
}

/** The hosted service gives out no tokens: its agents sign in to an account, and do only what that sign-in may. */
async function answerAsAccount(request: Request): Promise<Response> {
  const token = tokenOf(request.headers);
  if (!token) return signInFirst();
  return runAsAgent(token, async () => {
    // A person's own token isn't for agents: nobody could disconnect one that uses it.
    if (!(await authState())?.clientId) return signInFirst();
    return answerTo({ kind: "owner" }, request);
  });
}

function answerTo(caller: Principal, request: Request): Promise<Response> {
  const [program = ""] = (request.headers.get("user-agent") ?? "").split("/");
  const agent = AGENTS.find((one) => DRIVERS[one].settings.client === program);
  return withCaller({ ...caller, agent }, () => mcp.fetch(request));
}

/** From here a client finds out by itself where and how to sign in. */
const signInFirst = () =>
  new Response("Sign in to Tavrenly first.", {
    status: 401,
    headers: { "WWW-Authenticate": `Bearer resource_metadata="${signInGuideUrl()}"` },
  });

const NO_TOKEN =
  "This needs a current Tavrenly token. Connect the agent again as Settings → MCP server in Tavrenly says.";

/** Connecting the agent again would make it the user's own one. */
const SESSION_OVER =
  "Tavrenly takes no more calls from this session: its work was handed back, the user ended it or its task, deleted that or replaced the whole plan, signed out or opened it in another terminal, or it started over a day ago. Stop here and tell the user.";

async function authorizeMcp(request: Request): Promise<Principal | Response> {
  const caller = await authorizeHook(request);
  if (caller) return caller;
  // Claude Code reads no text of a 401: it tells its agent to mend the configuration.
  if (hasSessionToken(request.headers)) return new Response(SESSION_OVER, { status: 403 });
  return new Response(NO_TOKEN, { status: 401, headers: { "WWW-Authenticate": "Bearer" } });
}

/** The program that sends the request, as the first of its messages that tells names it. */
async function clientOf(request: Request): Promise<Record<string, unknown> | null> {
  const read = await readRequestBody(request);
  const body = read.tooLarge ? null : readJson(read.text);
  for (const message of Array.isArray(body) ? body : [body]) {
    const params = recordOf(recordOf(message)?.params);
    const client = recordOf(params?._meta)?.["io.modelcontextprotocol/clientInfo"] ?? params?.clientInfo;
    if (recordOf(client)) return recordOf(client);
  }
  return null;
}
