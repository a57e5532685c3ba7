import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import {
  Client,
  type OAuthClientProvider,
  StreamableHTTPClientTransport,
} from "@modelcontextprotocol/client";
import { onTestFinished } from "vitest";

type Provider = OAuthClientProvider;

/**
 * An agent that knows nothing but the planner's MCP address. It registers, asks for its user's leave at the address
 * that `letIn` gets, and waits for its sign-in on this computer, as Claude Code and Codex do.
 */
export async function connectAgent(
  origin: string,
  letIn: (address: URL) => Promise<unknown>,
  name = "Claude Code",
) {
  const sent = Promise.withResolvers<URLSearchParams>();
  const waiting = createServer((request, response) => {
    const { searchParams } = new URL(request.url!, "http://agent");
    response.end("You can close this window.");
    if (searchParams.has("code") || searchParams.has("error")) sent.resolve(searchParams);
  });
  await once(waiting.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void waiting.close().closeAllConnections());
  const { port } = waiting.address() as AddressInfo;

  const kept: {
    client?: Awaited<ReturnType<Provider["clientInformation"]>>;
    tokens?: Awaited<ReturnType<Provider["tokens"]>>;
    verifier?: string;
    page?: URL;
  } = {};
  const authProvider: Provider = {
    redirectUrl: `http://127.0.0.1:${port}/callback`,
    clientMetadata: {
      client_name: name,
      redirect_uris: [`http://127.0.0.1:${port}/callback`],
      token_endpoint_auth_method: "none",
    },
    clientInformation: () => kept.client,
    saveClientInformation: (client) => void Object.assign(kept, { client }),
    tokens: () => kept.tokens,
    saveTokens: (tokens) => void Object.assign(kept, { tokens }),
    redirectToAuthorization: (page) => void Object.assign(kept, { page }),
    saveCodeVerifier: (verifier) => void Object.assign(kept, { verifier }),
    codeVerifier: () => kept.verifier!,
    // Its own way of keeping what it learned, not ours.
    sdkLogger: {},
  };

  const way = () => new StreamableHTTPClientTransport(new URL("/api/mcp", origin), { authProvider });
  const first = way();
  const client = new Client({ name, version: "1.0.0" });
  await client.connect(first).catch((refusal) => {
    if (!kept.page) throw refusal;
  });
  // The page says so once the agent has its sign-in.
  await Promise.all([letIn(kept.page!), sent.promise.then((answer) => first.finishAuth(answer))]);
  await client.connect(way());
  return Object.assign(client, {
    token: kept.tokens!.access_token,
    /** The tool's one text. */
    async tell(tool: string, given: Record<string, unknown> = {}) {
      const { content } = await client.callTool({ name: tool, arguments: given });
      return content.map((item) => (item.type === "text" ? item.text : "")).join();
    },
  });
}
