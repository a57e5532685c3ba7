import { chmodSync, readdirSync, readFileSync } from "node:fs";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { putStandInsFirst } from "../../platform/stand-ins.testing.ts";
import { agentFiles } from "./agent-files.testing.ts";
import { modelFlags as claudeFlags } from "./claude/launch.ts";
import { modelFlags as codexFlags } from "./codex/launch.ts";
import { readAgentCatalog } from "./tools.ts";

let files: ReturnType<typeof agentFiles>;

beforeEach(() => {
  files = agentFiles();
  putStandInsFirst("windows");
  vi.stubEnv("TAVRENLY_STAND_INS", files.folder);
  vi.stubEnv("TMPDIR", files.folder);
});
afterEach(() => vi.unstubAllEnvs());

/** A command-line tool that answers each line it hears with what `answer`, a function in JavaScript, prints. */
function tool(answer: string): string {
  const path = files.write(
    "tool",
    `#!${process.execPath}
const print = (...lines) => lines.forEach((line) => console.log(typeof line === "string" ? line : JSON.stringify(line)));
require("node:readline").createInterface(process.stdin).on("line", (line) => {
  require("node:fs").appendFileSync(${JSON.stringify(`${files.folder}/heard`)}, line + "\\n");
  (${answer})(JSON.parse(line));
}).on("close", () => require("node:fs").writeFileSync(${JSON.stringify(`${files.folder}/ended`)}, ""));`,
  );
  chmodSync(path, 0o700);
  return `"${path}"`;
}

const heard = () => readFileSync(`${files.folder}/heard`, "utf8").trim().split("\n");

test("Claude Code's answer is found among what else it prints, and it ends by itself", async () => {
  const claude = tool(`({ request_id }) => print({ type: "system" }, "{ broken", "[1]",
    { type: "control_response", response: { request_id: "other", response: {} } },
    { type: "control_response", response: { request_id, response: { models: [{ value: "opus", displayName: "Opus" }] } } })`);
  expect(await readAgentCatalog("claude", claude)).toMatchObject({
    available: true,
    models: [{ id: "opus", name: "Opus" }],
  });
  expect(readdirSync(files.folder).filter((name) => name.startsWith("tavrenly-models"))).toEqual([]);
  expect(readdirSync(files.folder)).toContain("ended");
});

test("Codex is asked for page after page, but not for ever", async () => {
  const page = (next: string) => `({ id, method, params }) => {
    if (method === "initialize") print({ id: 1, method: "news" }, { id, result: {} });
    if (method === "model/list") {
      const number = Number(params.cursor ?? 0);
      print({ id, result: { data: [{ model: "m" + number }], nextCursor: ${next} } });
    }
  }`;
  const three = await readAgentCatalog("codex", tool(page("number < 2 ? String(number + 1) : null")));
  expect(three.models.map(({ id }) => id)).toEqual(["m0", "m1", "m2"]);
  expect(heard().map((line) => JSON.parse(line).method)).toEqual([
    "initialize",
    "initialized",
    ...Array(3).fill("model/list"),
  ]);
  expect((await readAgentCatalog("codex", tool(page("String(number + 1)")))).models).toHaveLength(10);
});

test("a tool that refuses, breaks off or floods leaves the models unknown", async () => {
  const answers = [
    "({ id }) => print({ id, error: {} })",
    `({ id, method }) => print({ id, result: method === "model/list" ? {} : { data: [] } })`,
    "() => process.exit()",
    `() => process.stdout.write("x".repeat(2_000_001))`,
  ];
  for (const answer of answers) {
    expect(await readAgentCatalog("codex", tool(answer))).toMatchObject({ available: false, models: [] });
  }
  expect(await readAgentCatalog("codex", null)).toMatchObject({ available: false });
});

test("each agent's own answer becomes a model list", async () => {
  const gpt = {
    model: "gpt",
    displayName: "GPT",
    supportedReasoningEfforts: [{ reasoningEffort: "low" }, { reasoningEffort: "high" }],
    serviceTiers: [{ id: "flex", name: "Flex" }],
  };
  const codex = (...data: object[]) =>
    readAgentCatalog("codex", tool(`({ id }) => print({ id, result: { data: ${JSON.stringify(data)} } })`));
  expect(await codex(gpt, { ...gpt, model: "old", hidden: true })).toMatchObject({
    available: true,
    models: [{ id: "gpt", name: "GPT", efforts: ["low", "high"], speeds: [{ id: "flex", name: "Flex" }] }],
  });
  expect((await codex({ ...gpt, hidden: true })).available).toBe(false);

  const opus = { value: "opus", supportedEffortLevels: ["max"], supportsFastMode: true };
  const claude = async (answer: object) => {
    const response = JSON.stringify({ models: [opus], ...answer });
    const answers = `({ request_id }) => print({ type: "control_response", response: { request_id, response: ${response} } })`;
    const { efforts, speeds } = (await readAgentCatalog("claude", tool(answers))).models[0]!;
    return [efforts, speeds.map(({ id }) => id)];
  };
  expect(await claude({ fast_mode_state: "off" })).toEqual([[], ["standard", "fast"]]);
  expect(await claude({ fast_mode_state: "off", fast_mode_disabled_reason: "plan" })).toEqual([[], []]);
  expect(await claude({})).toEqual([[], []]);
});

test("a choice becomes flags of the agent's command", () => {
  const choice = { agent: "claude", model: "m/1:a", effort: "high", speed: "fast" } as const;
  expect(claudeFlags(choice)).toBe(" --model m/1:a --effort high");
  expect(codexFlags(choice)).toBe(" -c model=m/1:a -c model_reasoning_effort=high -c service_tier=fast");
  expect(codexFlags({ ...choice, effort: null, speed: null })).toBe(" -c model=m/1:a");
  expect(codexFlags(null)).toBe("");
});
