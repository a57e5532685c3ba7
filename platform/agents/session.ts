import { appendFileSync, existsSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { prepared, testFolder } from "../record.ts";

/** What a test has an agent do, one after the other, in its `scenario.json`. Without that an agent only starts. */
export type Step =
  /** Uses a tool of the planner, for the task and session it works on. */
  | { call: string; with?: Record<string, unknown> }
  /** Something that the agent tells its hooks. */
  | { hook: string; with?: Record<string, unknown> }
  /** What it used since the last time, by the agent's own names. */
  | { usage: Record<string, number> }
  /** Goes on once the test has put that file into its folder. */
  | { until: string }
  /** The program breaks off, without telling anybody. */
  | { exit: number };

/** How one agent does it, as its command line says. */
export type Conversation = {
  agent: "claude" | "codex";
  /** The first message; null when an earlier conversation goes on. */
  prompt: string | null;
  /** All that was said before. */
  memory: string;
  mcp: { url: string; headers: Record<string, string> };
  /** Whether it uses the planner's tools without asking its user, whom no test has. */
  mayCall: boolean;
  /** Answers what the hooks answered. */
  tell(event: string, about?: Record<string, unknown>): Promise<string>;
  metrics: { url: string; headers: string | undefined; name: string; attribute: string } | null;
  remember(who: "user" | "assistant", text: string): void;
};

/** What the agent got to hear goes into the test's `heard.jsonl`. */
function hear(agent: string, from: string, answer: string): void {
  appendFileSync(join(testFolder!, "heard.jsonl"), `${JSON.stringify({ agent, from, answer })}\n`);
}

/** Works on the task that the first message names, then does what the test wants. */
export async function work(conversation: Conversation): Promise<void> {
  const scenario = prepared("scenario.json");
  if (!scenario) return;
  const { agent, prompt, memory, mcp, mayCall, tell, remember } = conversation;
  const [, task, session] = /Tavrenly task (\S+), session ([0-9a-f]{16})/.exec(prompt ?? memory) ?? [];

  // Most starts only answer a question, in less time than it takes to load this.
  const { Client, StreamableHTTPClientTransport } = await import("@modelcontextprotocol/client");
  const client = new Client({ name: agent, version: "1.0.0" });
  // Told that its token is wrong, it hears no more than that.
  const authProvider = { token: async () => mcp.headers.Authorization?.replace("Bearer ", "") };
  await client.connect(new StreamableHTTPClientTransport(new URL(mcp.url), { authProvider }));
  const { tools } = await client.listTools();
  const call = async (name: string, given: object = {}) => {
    if (!mayCall) return hear(agent, name, "✗ The user hasn't allowed it");
    const fields = tools.find((tool) => tool.name === name)?.inputSchema.properties ?? {};
    const own = Object.entries({ task, session }).filter(([field]) => field in fields);
    const answer = await client
      .callTool({ name, arguments: { ...Object.fromEntries(own), ...given } })
      .then(({ content }) => content.map((item) => (item.type === "text" ? item.text : "")).join("\n"))
      .catch((failure: Error) => `✗ ${failure.message}`);
    hear(agent, name, answer);
    await tell("PostToolUse", { tool_name: `mcp__tavrenly__${name}` });
  };

  if (prompt) {
    await tell("SessionStart", { source: "startup" });
    remember("user", prompt);
    await tell("UserPromptSubmit", { prompt });
    await call("start_task");
  }
  for (const step of JSON.parse(scenario) as Step[]) {
    if ("call" in step) await call(step.call, step.with);
    else if ("hook" in step) hear(agent, step.hook, await tell(step.hook, step.with));
    else if ("usage" in step) await report(conversation, step.usage);
    else if ("until" in step) await fileIn(testFolder!, step.until);
    else process.exit(step.exit);
  }
  remember("assistant", "Done.");
  await tell("Stop");
  await tell("SessionEnd", { reason: "prompt_input_exit" });
  await client.close();
}

/** An agent whose test is over goes too. */
async function fileIn(folder: string, name: string): Promise<void> {
  while (!existsSync(join(folder, name))) {
    if (!existsSync(folder)) process.exit(1);
    await setTimeout(50);
  }
}

/** Posts an export of metrics, as OpenTelemetry writes it in JSON. */
async function report({ agent, metrics }: Conversation, usage: Record<string, number>): Promise<void> {
  if (!metrics) return;
  const { url, headers = "", name, attribute } = metrics;
  const dataPoints = Object.entries(usage).map(([kind, amount]) => ({
    asInt: String(amount),
    attributes: [{ key: attribute, value: { stringValue: kind } }],
  }));
  const sum = { aggregationTemporality: 1, isMonotonic: true, dataPoints };
  const answer = await fetch(url, {
    method: "POST",
    headers: {
      ...Object.fromEntries(headers.split(",").map((header) => header.split(/=(.*)/s, 2))),
      "content-type": "application/json",
    },
    body: JSON.stringify({ resourceMetrics: [{ scopeMetrics: [{ metrics: [{ name, sum }] }] }] }),
  });
  hear(agent, "usage", await answer.text());
}
