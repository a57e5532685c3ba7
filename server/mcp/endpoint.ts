import { readRequestBody } from "@modelcontextprotocol/server";
import { hasSessionToken } from "../device/tokens.ts";
import { readJson, recordOf } from "../domain/json.ts";
import { MODE } from "../process/mode.ts";
import { authorizeHook } from "../sessions/authorize.ts";
import { noteClient } from "../sessions/signals.ts";
import { type McpCaller, withCaller } from "./caller.ts";
import { mcp } from "./server.ts";

/** Answers an agent's request, for whoever its token says it comes from. */
export async function answerAgent(request: Request): Promise<Response> {
  const caller = await authorizeMcp(request);
  if (caller instanceof Response) return caller;
  if (caller.kind === "session" && request.method === "POST") {
    const client = await clientOf(request.clone()).catch(() => null);
    if (client) await noteClient(caller.sessionId, client.name, client.version).catch(() => {});
  }
  return withCaller(caller, () => mcp.fetch(request));
}

const NO_TOKEN =
  "This needs a current Tavrenly token. Connect the agent again as Settings → MCP server in Tavrenly says.";

/** Connecting the agent again would make it the user's own one. */
const SESSION_OVER =
  "Tavrenly takes no more calls from this session: its work was handed back, the user closed it, deleted its task, signed out or opened it in another terminal, or it started over a day ago. Stop here and tell the user.";

async function authorizeMcp(request: Request): Promise<McpCaller | Response> {
  // The hosted service has no tokens of its own: agents sign in to the account.
  const caller = MODE === "web" ? null : await authorizeHook(request);
  if (caller) return caller;
  // Claude Code reads no text of a 401: it tells its agent to mend the configuration.
  if (MODE !== "web" && hasSessionToken(request.headers)) return new Response(SESSION_OVER, { status: 403 });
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
