import { join } from "node:path";
import { recordOf, recordsOf } from "../../domain/json.ts";
import type { AgentLogin } from "../../domain/types.ts";
import { converse } from "../converse.ts";
import { localDir, roamingDir } from "../places.ts";
import type { Entry } from "../transcripts.ts";

export const installed = () => [
  join(localDir(), "Programs", "OpenAI", "Codex", "bin", "codex.exe"),
  join(localDir(), "Microsoft", "WinGet", "Links", "codex.exe"),
  join(roamingDir(), "npm", "codex.cmd"),
];

export const app = { package: "OpenAI.Codex", tool: join("app", "resources", "codex.exe"), unpacked: null };

export const login = {
  question: "login status",
  read(output: string, errors: string): AgentLogin {
    const text = `${output}\n${errors}`.toLowerCase();
    if (text.includes("not logged in")) return { state: "out" };
    if (text.includes("logged in using chatgpt")) return { state: "in", method: "chatgpt" };
    if (/logged in using an api key|api key configured/.test(text)) return { state: "in", method: "api-key" };
    return { state: text.includes("logged in") ? "in" : "unknown" };
  },
};

export const models = (tool: string) =>
  converse(
    async () => `${tool} app-server`,
    async (say, heard) => {
      const models: Entry[] = [];
      let pages = 0;
      const nextPage = (cursor?: string) =>
        say({ id: 2, method: "model/list", params: { limit: 50, includeHidden: false, cursor } });

      const clientInfo = { name: "tavrenly", version: "0.1.0" };
      say({ id: 1, method: "initialize", params: { clientInfo, capabilities: { experimentalApi: true } } });
      for await (const { id, method, error, result } of heard) {
        // Questions and news of the tool's own have a method, and may have any number.
        if (method) continue;
        if (id === 1) {
          if (error) return null;
          say({ method: "initialized", params: {} });
          nextPage();
        } else if (id === 2) {
          const { data, nextCursor } = recordOf(result) ?? {};
          if (!Array.isArray(data)) return null;
          models.push(...recordsOf(data));
          pages++;
          if (typeof nextCursor !== "string" || pages === 10 || models.length >= 50) {
            return models.filter(({ hidden }) => hidden !== true).map(modelOf);
          }
          nextPage(nextCursor);
        }
      }
      return null;
    },
  );

function modelOf(entry: Entry) {
  const efforts = recordsOf(entry.supportedReasoningEfforts).map((effort) => effort.reasoningEffort);
  return { id: entry.model, name: entry.displayName, efforts, speeds: entry.serviceTiers };
}
