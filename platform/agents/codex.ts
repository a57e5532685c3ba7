import { createInterface } from "node:readline";
import { prepared, record } from "../record.ts";
import { converse } from "./codex-session.ts";

/** Codex as far as the planner talks with it. A test's `codex.json` changes what it answers. */
record("codex");
const answers = {
  version: "0.150.0",
  login: "Logged in using ChatGPT",
  cloud: true,
  models: [
    {
      model: "gpt-large",
      displayName: "GPT Large",
      supportedReasoningEfforts: [{ reasoningEffort: "medium" }, { reasoningEffort: "high" }],
      serviceTiers: [{ id: "fast", name: "Fast" }],
    },
    { model: "gpt-small", displayName: "GPT Small" },
  ],
  ...JSON.parse(prepared("codex.json") ?? "{}"),
};

const [first, second] = process.argv.slice(2);
if (first === "--version") console.log(`codex-cli ${answers.version}`);
else if (first === "login" && second === "status") console.error(answers.login);
else if (first === "app-server") {
  for await (const line of createInterface(process.stdin)) {
    const { id, method, params } = JSON.parse(line);
    if (method === "initialize") console.log(JSON.stringify({ id, result: {} }));
    if (method !== "model/list") continue;
    // One model on each page, so that a reader has to ask for the next.
    const page = Number(params.cursor ?? 0);
    const nextCursor = page + 1 < answers.models.length ? String(page + 1) : null;
    console.log(JSON.stringify({ id, result: { data: answers.models.slice(page, page + 1), nextCursor } }));
  }
} else if (first === "cloud" && !answers.cloud) {
  console.error("error: unrecognized subcommand 'cloud'\n\nFor more information, try '--help'.");
  process.exitCode = 2;
} else if (first === "cloud" && second === "list") {
  console.log(prepared("codex-cloud-tasks.json"));
} else if (first === "cloud" && second === "exec") {
  const { output, error, code } = JSON.parse(prepared("codex-cloud.json") ?? "{}");
  if (output) console.log(output);
  if (error) console.error(error);
  process.exitCode = code;
} else if (first !== "mcp" && first !== "cloud") await converse(process.argv.slice(2));
