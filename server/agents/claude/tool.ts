import { existsSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { loginOf } from "../../domain/agents.ts";
import { readJson, recordOf } from "../../domain/json.ts";
import type { AgentLogin } from "../../domain/types.ts";
import type { Message, Talk, Tool } from "../driver.ts";
import { localDir, roamingDir } from "../places.ts";
import { quoted } from "../process.ts";

const talk: Talk = (say, finish) => {
  say({ type: "control_request", request_id: "catalog", request: { subtype: "initialize" } });
  return ({ type, response }) => {
    const answer = recordOf(response);
    if (type === "control_response" && answer?.request_id === "catalog") finish(recordOf(answer.response));
  };
};

export const tool: Tool = {
  installed: () => [join(homedir(), ".local", "bin", "claude.exe"), join(roamingDir(), "npm", "claude.cmd")],
  app: {
    package: "Claude",
    toolIn: null,
    isUnpacked: () => existsSync(join(localDir(), "AnthropicClaude", "claude.exe")),
  },
  login: { question: "auth status --json", read: claudeLogin },
  models: {
    async options(folder) {
      // Taken as its settings and as its list of servers, it keeps the question from starting anything of the user's.
      const settings = join(folder, "probe.json");
      const probe = { mcpServers: {}, disableAllHooks: true, fastMode: true };
      await writeFile(settings, JSON.stringify(probe), { mode: 0o600 });
      const file = quoted(settings);
      return (
        file &&
        `-p --input-format stream-json --output-format stream-json --verbose --no-session-persistence --strict-mcp-config --mcp-config ${file} --settings ${file} --setting-sources user`
      );
    },
    talk,
    listedIn: "models",
    read: modelOf,
    // It takes the speed from a settings file instead.
    flags: ({ model, effort }) => ` --model ${model}${effort ? ` --effort ${effort}` : ""}`,
  },
};

function claudeLogin(output: string, errors: string): AgentLogin {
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

function modelOf(entry: Message, answer: Message) {
  const fastMode =
    entry.supportsFastMode === true &&
    (answer.fast_mode_disabled_reason ?? null) === null &&
    ["on", "off", "cooldown"].includes(answer.fast_mode_state as string);
  return {
    id: entry.value,
    name: entry.displayName,
    efforts: entry.supportsEffort === true ? entry.supportedEffortLevels : [],
    speeds: fastMode
      ? [
          { id: "standard", name: "Standard" },
          { id: "fast", name: "Fast (increased usage)" },
        ]
      : [],
  };
}
