import { Client, StreamableHTTPClientTransport } from "@modelcontextprotocol/client";
import { expect, onTestFinished, vi } from "vitest";
import { deviceConfig, updateDevice } from "../device/config.ts";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { answerAgent } from "./endpoint.ts";

export type Agent = Awaited<ReturnType<typeof connectAgent>>;

/** An agent whose requests reach the endpoint in this process. Without an account, its user has chosen so. */
export async function connectAgent({
  token = deviceConfig().ownerToken,
  modern = true,
  program = "test/1.0.0",
} = {}) {
  updateDevice({ withoutAccount: true });
  const client = new Client(
    { name: "test", version: "1.0.0" },
    { versionNegotiation: { mode: modern ? "auto" : "legacy" } },
  );
  const transport = new StreamableHTTPClientTransport(new URL("http://127.0.0.1/api/mcp"), {
    authProvider: { token: async () => token },
    requestInit: { headers: { "user-agent": program } },
    fetch: (address, init) => answerAgent(new Request(address, init)),
  });
  await client.connect(transport);

  /** The tool's one text. A refusal begins with "✗". */
  async function call(name: string, given: Record<string, unknown> = {}): Promise<string> {
    const { content, isError } = await client.callTool({ name, arguments: given });
    const [item] = content;
    if (content.length !== 1 || item?.type !== "text") throw new Error(`${name} gave no single text`);
    return isError ? `✗ ${item.text}` : item.text;
  }

  /** Expects that each call is refused in these words, and that none leaves a trace. */
  async function expectRefusals(calls: [tool: string, given: Record<string, unknown>, refusal: string][]) {
    const before = await store.stateVersion();
    for (const [tool, given, refusal] of calls) expect(await call(tool, given)).toBe(`✗ ${refusal}`);
    expect(await store.stateVersion()).toBe(before);
  }

  return { client, call, expectRefusals };
}

/** The user's agent on a new plan, on a Thursday morning. */
export async function startDay(now = "2026-03-05T10:00:00"): Promise<Agent> {
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(now) });
  onTestFinished(() => {
    vi.useRealTimers();
  });
  freshStart();
  return connectAgent();
}
