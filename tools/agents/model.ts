import { createServer, type IncomingMessage } from "node:http";
import { createBrotliDecompress, createGunzip, createZstdDecompress } from "node:zlib";
import { matches, readJson, recordOf, recordsOf } from "../../server/domain/json.ts";
import type { Agent } from "../../server/domain/types.ts";

/** What the model does next. `$task` and `$session` stand for those that the first message names. */
export type Step =
  | { say: string }
  /** One of the planner's tools. */
  | { call: string; with?: Record<string, unknown> }
  /** A tool of the agent's own. */
  | { tool: string; with: Record<string, unknown> }
  | { run: string }
  /** Refuses, as often as it is asked. */
  | "overloaded";

/** The first whose `when` the user's newest message holds is played, one step a request. */
export type Scenario = { when: string; steps: Step[] }[];

type Json = Record<string, unknown>;

/** A request, whichever agent sends it. */
type Asked = { written: string[]; calls: string[]; result: string; tools: Json[] };

/** Answers an agent in the place of its maker's model. */
export async function playModel(agent: Agent, scenario: Scenario) {
  const { read, answer, tokens, overload } = LANGUAGE[agent];
  const heard: { step: Step; result: string }[] = [];
  let used = 0;
  const server = createServer(async (request, response) => {
    const body = recordOf(readJson(await textOf(request))) ?? {};
    const json = (status: number, value: object) =>
      response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(value));
    if (request.url?.includes("count_tokens")) return json(200, { input_tokens: 1000 });
    if (request.method !== "POST" || !/\/(messages|responses)(\?|$)/.test(request.url ?? "")) {
      return json(404, { error: { type: "not_found_error", message: "not here" } });
    }
    const asked = read(body);
    const step = nextStep(scenario, asked);
    heard.push({ step, result: asked.result });
    if (step === "overloaded") return json(overload.status, { type: "error", error: overload.error });
    used += tokens;
    const events = answer(step, asked.tools, String(body.model));
    response.writeHead(200, { "content-type": "text/event-stream" });
    response.end(events.map((event) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`).join(""));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as { port: number };
  return { url: `http://127.0.0.1:${port}`, heard, used: () => used };
}

async function textOf(request: IncomingMessage): Promise<string> {
  const packed = String(request.headers["content-encoding"]);
  const unpack = { gzip: createGunzip, br: createBrotliDecompress, zstd: createZstdDecompress }[packed];
  const parts: Uint8Array[] = [];
  for await (const part of unpack ? request.pipe(unpack()) : request) parts.push(part);
  return Buffer.concat(parts).toString();
}

function nextStep(scenario: Scenario, { written, calls, result, tools }: Asked): Step {
  const prompt = written.at(-1) ?? "";
  // Both agents have their conversations named, beside them.
  if (tools.length === 0 || prompt.startsWith("Generate a concise")) return { say: '{"title":"A title"}' };
  const named = [...written.join("\n").matchAll(/Tavrenly task (\S+?), session ([0-9a-f]{16})/g)].at(-1);
  const [, task = "", session = ""] = named ?? [];
  // Who got no answer in time asks again.
  const [, ask] = /call ask_user again with ask ([\w-]+)/.exec(result) ?? [];
  if (ask) return { call: "ask_user", with: { task, session, ask } };
  const taken = calls.filter((call) => !/\\*"ask\\*":/.test(call)).length;
  const { steps } = scenario.find(({ when }) => prompt.includes(when)) ?? { steps: [] };
  const step = JSON.stringify(steps[taken] ?? { say: "Done." });
  return JSON.parse(step.replaceAll("$task", task).replaceAll("$session", session));
}

type Event = { type: string } & Json;

/** How an agent asks its model, and what it takes for an answer. */
type Language = {
  read(body: Json): Asked;
  answer(step: Exclude<Step, "overloaded">, tools: Json[], model: string): Event[];
  /** What each answer costs. */
  tokens: number;
  overload: { status: number; error: Json };
};

let ids = 0;
const newId = (kind: string) => `${kind}_${String(++ids).padStart(6, "0")}`;

const blocksOf = (content: unknown): Json[] =>
  typeof content === "string" ? [{ type: "text", text: content }] : recordsOf(content);
const textIn = (content: unknown): string =>
  blocksOf(content)
    .map(({ text, content }) => (typeof text === "string" ? text : textIn(content ?? [])))
    .join("\n");

const claude: Language = {
  tokens: 100 + 20 + 3000 + 7,
  overload: { status: 529, error: { type: "overloaded_error", message: "Overloaded" } },
  read({ messages, tools }) {
    const all = recordsOf(messages);
    // Without what Claude Code itself puts around it.
    const typed = ({ role, content }: Json) =>
      blocksOf(content)
        .filter(({ type }) => role === "user" && type === "text")
        .map(({ text }) => String(text).trim())
        .filter((text) => !/^(<|\[Request interrupted|$)/.test(text))
        .join("\n");
    const since = all.slice(all.findLastIndex(typed) + 1);
    return {
      written: all.map(typed).filter(Boolean),
      calls: since.filter(({ role }) => role === "assistant").map(({ content }) => JSON.stringify(content)),
      result: textIn(since.findLast(({ role }) => role === "user")?.content ?? []),
      tools: recordsOf(tools),
    };
  },
  answer(step, _, model) {
    const use = (name: string, input: Json = {}) => ({ type: "tool_use", id: newId("toolu"), name, input });
    const block =
      "say" in step
        ? { type: "text", text: step.say }
        : "run" in step
          ? use("Bash", { command: step.run, description: "Runs it" })
          : use("call" in step ? `mcp__tavrenly__${step.call}` : step.tool, step.with);
    const usage = {
      input_tokens: 100,
      cache_creation_input_tokens: 20,
      cache_read_input_tokens: 3000,
      output_tokens: 7,
    };
    const stop = { stop_reason: "input" in block ? "tool_use" : "end_turn", stop_sequence: null };
    const message = { id: newId("msg"), type: "message", role: "assistant", model, content: [] };
    const start = "input" in block ? { ...block, input: {} } : { type: "text", text: "" };
    const delta =
      "input" in block
        ? { type: "input_json_delta", partial_json: JSON.stringify(block.input) }
        : { type: "text_delta", text: block.text };
    return [
      { type: "message_start", message: { ...message, stop_reason: null, stop_sequence: null, usage } },
      { type: "content_block_start", index: 0, content_block: start },
      { type: "content_block_delta", index: 0, delta },
      { type: "content_block_stop", index: 0 },
      { type: "message_delta", delta: stop, usage: { output_tokens: usage.output_tokens } },
      { type: "message_stop" },
    ];
  },
};

const codex: Language = {
  tokens: 1050,
  overload: { status: 503, error: { code: "server_is_overloaded", message: "Overloaded" } },
  read({ input, tools }) {
    const all = recordsOf(input);
    const isTyped = (item: Json) => item.role === "user" && !/^\s*(<|# AGENTS)/.test(textIn(item.content));
    const since = all.slice(all.findLastIndex(isTyped) + 1);
    const added = all
      .filter(({ type }) => type === "additional_tools")
      .flatMap(({ tools }) => recordsOf(tools));
    return {
      written: all.filter(isTyped).map(({ content }) => textIn(content)),
      calls: since.filter(({ type }) => matches(type, /_call$/)).map((call) => JSON.stringify(call)),
      result: JSON.stringify(since.findLast(({ type }) => matches(type, /_output$/)) ?? ""),
      tools: [...recordsOf(tools), ...added],
    };
  },
  answer(step, tools) {
    const item = { ...codexItem(step, tools), status: "completed" };
    const usage = {
      input_tokens: 1000,
      input_tokens_details: { cached_tokens: 400 },
      output_tokens: 50,
      output_tokens_details: { reasoning_tokens: 10 },
      total_tokens: 1050,
    };
    const id = newId("resp");
    return [
      { type: "response.created", response: { id, status: "in_progress" } },
      { type: "response.output_item.added", output_index: 0, item: { ...item, status: "in_progress" } },
      { type: "response.output_item.done", output_index: 0, item },
      { type: "response.completed", response: { id, status: "completed", output: [item], usage } },
    ];
  },
};

/** Its newest models call tools from JavaScript, the others one by one. */
function codexItem(step: Exclude<Step, "overloaded">, tools: Json[]): Json {
  if ("say" in step) {
    const content = [{ type: "output_text", text: step.say, annotations: [] }];
    return { type: "message", id: newId("msg"), role: "assistant", content };
  }
  const wanted = "run" in step ? "exec_command" : "call" in step ? `mcp__tavrenly__${step.call}` : step.tool;
  // Only what its sandbox forbids needs a permission.
  const beyond = { sandbox_permissions: "require_escalated", justification: "To see whether it asks." };
  const given = "run" in step ? { cmd: step.run, ...beyond } : (step.with ?? {});
  const all = tools.flatMap((tool): Json[] =>
    tool.tools ? recordsOf(tool.tools).map((one) => ({ ...one, namespace: tool.name })) : [tool],
  );
  const call_id = newId("call");
  if (all.some(({ type, name }) => type === "custom" && name === "exec")) {
    const input = `// @exec: {"yield_time_ms": 600000}\ntext(await tools.${wanted}(${JSON.stringify(given)}));`;
    return { type: "custom_tool_call", id: newId("ctc"), call_id, name: "exec", input };
  }
  const isOurs = ({ name, namespace }: Json) =>
    "call" in step && name === step.call && matches(namespace, /tavrenly/);
  const { name = wanted, namespace } = all.find((tool) => tool.name === wanted || isOurs(tool)) ?? {};
  const named = { name, ...(namespace ? { namespace } : {}) };
  return { type: "function_call", id: newId("fc"), call_id, ...named, arguments: JSON.stringify(given) };
}

const LANGUAGE: Record<Agent, Language> = { claude, codex };
