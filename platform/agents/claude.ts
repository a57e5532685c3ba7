import { createInterface } from "node:readline";
import { prepared, record } from "../record.ts";
import { openConversations } from "./claude-agents.ts";
import { changeServers } from "./claude-mcp.ts";
import { converse } from "./claude-session.ts";

/** Claude Code as far as the planner talks with it. A test's `claude.json` changes what it answers. */
record("claude");
const answers = {
  version: "2.1.84",
  login: { loggedIn: true, authMethod: "claude.ai", subscriptionType: "max" },
  models: [
    {
      value: "default",
      displayName: "Default",
      supportsEffort: true,
      supportedEffortLevels: ["low", "high"],
    },
    { value: "haiku", displayName: "Haiku" },
  ],
  ...JSON.parse(prepared("claude.json") ?? "{}"),
};

const [first, second] = process.argv.slice(2);
if (first === "--version") console.log(`${answers.version} (Claude Code)`);
else if (first === "auth" && second === "status") console.log(JSON.stringify(answers.login, null, 2));
else if (first === "-p") {
  for await (const line of createInterface(process.stdin)) {
    const { type, request_id, request } = JSON.parse(line);
    if (type !== "control_request" || request.subtype !== "initialize") continue;
    const response = { subtype: "success", request_id, response: { models: answers.models } };
    console.log(JSON.stringify({ type: "system", subtype: "hook_started" }));
    console.log(JSON.stringify({ type: "control_response", response }));
  }
} else if (first === "agents") console.log(JSON.stringify(openConversations(), null, 2));
else if (first === "mcp") {
  if (answers.refuses) {
    console.error(`\n${answers.refuses} ${process.argv.slice(3).join(" ")}`);
    process.exitCode = 1;
  } else changeServers(process.argv.slice(3));
} else await converse(process.argv.slice(2));
