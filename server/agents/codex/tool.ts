import { join } from "node:path";
import { recordOf, recordsOf } from "../../domain/json.ts";
import type { AgentLogin } from "../../domain/types.ts";
import type { Message, Talk, Tool } from "../driver.ts";
import { localDir, roamingDir } from "../places.ts";

const talk: Talk = (say, finish) => {
  const models: unknown[] = [];
  let pages = 0;
  const nextPage = (cursor?: string) =>
    say({ id: 2, method: "model/list", params: { limit: 50, includeHidden: false, cursor } });

  say({
    id: 1,
    method: "initialize",
    params: {
      clientInfo: { name: "tavrenly", version: "0.1.0" },
      capabilities: { experimentalApi: true },
    },
  });
  return ({ id, method, error, result }) => {
    // Questions and news of the tool's own have a method, and may have any number.
    if (method) return;
    if (id === 1) {
      if (error) return finish(null);
      say({ method: "initialized", params: {} });
      nextPage();
    } else if (id === 2) {
      const { data, nextCursor } = recordOf(result) ?? {};
      if (!Array.isArray(data)) return finish(null);
      models.push(...data);
      pages++;
      if (typeof nextCursor === "string" && pages < 10 && models.length < 50) nextPage(nextCursor);
      else finish({ data: models });
    }
  };
};

export const tool: Tool = {
  installed: () => [
    join(localDir(), "Programs", "OpenAI", "Codex", "bin", "codex.exe"),
    join(localDir(), "Microsoft", "WinGet", "Links", "codex.exe"),
    join(roamingDir(), "npm", "codex.cmd"),
  ],
  app: {
    package: "OpenAI.Codex",
    toolIn: (place) => join(place, "app", "resources", "codex.exe"),
    isUnpacked: () => false,
  },
  login: { question: "login status", read: codexLogin },
  models: {
    options: async () => "app-server",
    talk,
    listedIn: "data",
    read: modelOf,
    flags({ model, effort, speed }) {
      const level = effort ? ` -c model_reasoning_effort=${effort}` : "";
      return ` -c model=${model}${level}${speed ? ` -c service_tier=${speed}` : ""}`;
    },
  },
};

function codexLogin(output: string, errors: string): AgentLogin {
  const text = `${output}\n${errors}`.toLowerCase();
  if (text.includes("not logged in")) return { state: "out" };
  if (text.includes("logged in using chatgpt")) return { state: "in", method: "chatgpt" };
  if (/logged in using an api key|api key configured/.test(text)) return { state: "in", method: "api-key" };
  return { state: text.includes("logged in") ? "in" : "unknown" };
}

function modelOf(entry: Message) {
  const efforts = recordsOf(entry.supportedReasoningEfforts).map((effort) => effort.reasoningEffort);
  return { id: entry.model, name: entry.displayName, efforts, speeds: entry.serviceTiers };
}
