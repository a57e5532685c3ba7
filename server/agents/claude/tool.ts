import { writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { loginOf } from "../../domain/agents.ts";
import { readJson, recordOf, recordsOf } from "../../domain/json.ts";
import type { AgentLogin } from "../../domain/types.ts";
import { converse } from "../converse.ts";
import { localDir, roamingDir } from "../places.ts";
import { quoted } from "../process.ts";
import type { Entry } from "../transcripts.ts";

export const installed = () => [
  join(homedir(), ".local", "bin", "claude.exe"),
  join(roamingDir(), "npm", "claude.cmd"),
];

export const app = {
  package: "Claude",
  tool: null,
  unpacked: () => join(localDir(), "AnthropicClaude", "claude.exe"),
};

export const login = { question: "auth status --json", read: loginIn };

function loginIn(output: string, errors: string): AgentLogin {
  const answer = recordOf(readJson(output.trim()));
  if (!answer) {
    const isOut = /not (logged|signed) in|log ?in (first|required)/i.test(`${output}\n${errors}`);
    return { state: isOut ? "out" : "unknown" };
  }
  // Each version has named them its own way, some of them inside another object.
  const records = [
    answer,
    ...Object.values(answer)
      .map(recordOf)
      .filter((value) => value !== null),
  ];
  const valueUnder = (...names: string[]) => {
    for (const record of records) {
      const name = names.find((name) => Object.hasOwn(record, name));
      if (name) return record[name];
    }
  };
  const isIn = valueUnder("loggedIn", "logged_in", "isLoggedIn", "authenticated");
  if (isIn === false) return { state: "out" };
  return loginOf({
    state: isIn === true ? "in" : "unknown",
    method: valueUnder("authMethod", "auth_method", "method", "apiProvider"),
    plan: valueUnder("subscriptionType", "subscription_type", "subscription", "plan", "planType"),
  });
}

export const models = (tool: string) =>
  converse(
    async (folder) => {
      // Taken as its settings and as its list of servers, it keeps the question from starting anything of the user's.
      const settings = join(folder, "probe.json");
      const probe = { mcpServers: {}, disableAllHooks: true, fastMode: true };
      await writeFile(settings, JSON.stringify(probe), { mode: 0o600 });
      const file = quoted(settings);
      return (
        file &&
        `${tool} -p --input-format stream-json --output-format stream-json --verbose --no-session-persistence --strict-mcp-config --mcp-config ${file} --settings ${file} --setting-sources user`
      );
    },
    async (say, heard) => {
      say({ type: "control_request", request_id: "catalog", request: { subtype: "initialize" } });
      for await (const { type, response } of heard) {
        const { request_id, response: answer } = recordOf(response) ?? {};
        if (type === "control_response" && request_id === "catalog") return modelsIn(recordOf(answer) ?? {});
      }
      return null;
    },
  );

function modelsIn({ models, fast_mode_state: state, fast_mode_disabled_reason: reason }: Entry): object[] {
  const hasFastMode = (reason ?? null) === null && ["on", "off", "cooldown"].includes(String(state));
  const speeds = [
    { id: "standard", name: "Standard" },
    { id: "fast", name: "Fast (increased usage)" },
  ];
  return recordsOf(models)
    .filter(({ hidden }) => hidden !== true)
    .map((entry) => ({
      id: entry.value,
      name: entry.displayName,
      efforts: entry.supportsEffort === true ? entry.supportedEffortLevels : [],
      speeds: hasFastMode && entry.supportsFastMode === true ? speeds : [],
    }));
}
