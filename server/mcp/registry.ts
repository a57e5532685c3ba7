import type { CallToolResult, McpServer, Tool } from "@modelcontextprotocol/server";
import { z } from "zod";
import { authState, computerAccessProblem } from "../account/connection.ts";
import { isNobodyIn } from "../account/scope.ts";
import { errorText } from "../device/failures.ts";
import { DESKTOP_ONLY_TOOLS, SESSION_TOOLS } from "../domain/session-tools.ts";
import { MODE } from "../process/mode.ts";
import { noteAgentActivity } from "../sessions/signals.ts";
import { breakOff, whileAwaited } from "./broken-calls.ts";
import { currentCaller, sessionCaller } from "./caller.ts";
import { refuse } from "./refusal.ts";

/** What clients are told that a tool may do, so that they know when to ask their user. */
const HINTS = {
  read: { readOnlyHint: true, destructiveHint: false, idempotentHint: true },
  create: { readOnlyHint: false, destructiveHint: false, idempotentHint: false },
  write: { readOnlyHint: false, destructiveHint: true, idempotentHint: false },
  delete: { readOnlyHint: false, destructiveHint: true, idempotentHint: false },
  /** Starts work of agents. */
  launch: { readOnlyHint: false, destructiveHint: true, idempotentHint: false },
};

type Definition<Fields extends z.ZodRawShape> = {
  name: string;
  title: string;
  description: string;
  kind: keyof typeof HINTS;
  /** Reaches beyond the plan, to the user's computers. */
  openWorld?: true;
  input: Fields;
  /**
   * Answers with one text. What it won't do it refuses before it changes anything. `gone` tells when nobody waits for
   * the answer any more.
   */
  handler: (input: z.output<z.ZodObject<Fields>>, gone: AbortSignal) => Promise<string>;
};

export type McpTool = ReturnType<typeof defineTool>;

export function defineTool<Fields extends z.ZodRawShape>({
  name,
  title,
  description,
  kind,
  openWorld,
  input,
  handler,
}: Definition<Fields>) {
  const openWorldHint = openWorld ?? kind === "launch";
  return {
    name,
    config: {
      title,
      description,
      inputSchema: fieldsOf(input),
      annotations: { title, ...HINTS[kind], openWorldHint },
    },
    run: handler as (input: unknown, gone: AbortSignal) => Promise<string>,
  };
}

/** A misnamed field would otherwise be dropped in silence. Some clients send one of their own to tools without any. */
const fieldsOf = <Fields extends z.ZodRawShape>(fields: Fields) =>
  Object.keys(fields).length > 0 ? z.strictObject(fields) : z.object(fields);

/** Gives the tools to the server of one request, but for those that its caller may not use. */
export function addTools(server: McpServer, tools: readonly McpTool[]): void {
  const offered = tools.filter(isOffered);
  for (const tool of offered) {
    server.registerTool(tool.name, tool.config, (input, { mcpReq }) =>
      whileAwaited(mcpReq, (gone) => answer(tool, input, gone)),
    );
  }
  // Callers with one token can give two calls one number. Only a launched session has a token of its own.
  if (sessionCaller()) {
    server.server.setNotificationHandler("notifications/cancelled", ({ params }) =>
      breakOff(params.requestId),
    );
  }
  // The library's own list leaves out what a tool says of signing in.
  if (MODE === "web") server.server.setRequestHandler("tools/list", () => ({ tools: offered.map(listed) }));
}

function isOffered({ name }: McpTool): boolean {
  if (MODE === "web") return !DESKTOP_ONLY_TOOLS.includes(name);
  return !sessionCaller() || (SESSION_TOOLS as readonly string[]).includes(name);
}

/** Clients that ask for a sign-in tool by tool look for it in one of the two places. */
const securitySchemes = [{ type: "oauth2", scopes: [] }];

function listed({ name, config }: McpTool) {
  const { inputSchema, ...described } = config;
  return {
    name,
    ...described,
    inputSchema: z.toJSONSchema(inputSchema, { io: "input" }) as Tool["inputSchema"],
    _meta: { securitySchemes },
    securitySchemes,
  };
}

async function answer(tool: McpTool, input: unknown, gone: AbortSignal): Promise<CallToolResult> {
  try {
    return textResult(await call(tool, input, gone));
  } catch (failure) {
    if (failure instanceof Error && failure.name === "ToolRefusal") return errorResult(failure.message);
    console.error(`[ombrisk] ${tool.name} failed`, failure);
    return errorResult(`Something went wrong: ${errorText(failure)}`);
  }
}

const textResult = (text: string): CallToolResult => ({ content: [{ type: "text", text }] });
const errorResult = (text: string): CallToolResult => ({ ...textResult(text), isError: true });

const NOBODY_IN =
  "Nobody is signed in to Tavrenly on this computer. Ask the user to open it, and to sign in or continue without an account.";

async function call({ name, config, run }: McpTool, input: unknown, gone: AbortSignal): Promise<string> {
  const caller = currentCaller();
  if (isNobodyIn(await authState())) refuse(NOBODY_IN);
  if (config.annotations.openWorldHint) {
    const problem = await computerAccessProblem();
    if (problem) refuse(problem);
  }
  // An agent that waits for an answer isn't at work.
  if (caller.kind === "session" && name !== "ask_user") {
    await noteAgentActivity(caller.sessionId).catch(() => {});
  }
  return run(input, gone);
}
