import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { readJson, recordOf } from "../domain/json.ts";
import { catalogFromAgent } from "../domain/models.ts";
import type { Agent, AgentCatalog } from "../domain/types.ts";
import { endTree, quoted, shellFor, start } from "./process.ts";

type Message = Record<string, unknown>;
type Answer = Message | null;

/**
 * How the models are asked for: it says something to the agent's tool and gets each line that comes back, until
 * it finishes with the answer, or with null.
 */
type Talk = (say: (message: Message) => void, finish: (answer: Answer) => void) => (heard: Message) => void;

const TIMEOUT = 20_000;
const MOST_OUTPUT = 2_000_000;

/** The models that the agent's account offers, asked of its own tool, which the given command line starts. */
export async function readAgentCatalog(agent: Agent, tool: string | null): Promise<AgentCatalog> {
  const answer = tool && (await ask(agent, tool).catch(() => null));
  if (answer) return catalogFromAgent(agent, answer);
  return { checkedAt: new Date().toISOString(), available: false, models: [] };
}

async function ask(agent: Agent, tool: string): Promise<Answer> {
  const folder = await mkdtemp(join(tmpdir(), "tavrenly-models-"));
  try {
    // Claude Code takes it as its settings and as its list of servers: the question starts nothing of the user's.
    const settings = join(folder, "probe.json");
    await writeFile(settings, JSON.stringify({ mcpServers: {}, disableAllHooks: true, fastMode: true }), {
      mode: 0o600,
    });
    const file = quoted(settings);
    if (!file) return null;
    return agent === "codex"
      ? await converse(`${tool} app-server`, folder, codexTalk)
      : await converse(
          `${tool} -p --input-format stream-json --output-format stream-json --verbose --no-session-persistence --strict-mcp-config --mcp-config ${file} --settings ${file} --setting-sources user`,
          folder,
          claudeTalk,
        );
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
  }
}

const claudeTalk: Talk = (say, finish) => {
  say({ type: "control_request", request_id: "catalog", request: { subtype: "initialize" } });
  return ({ type, response }) => {
    const answer = recordOf(response);
    if (type === "control_response" && answer?.request_id === "catalog") finish(recordOf(answer.response));
  };
};

const codexTalk: Talk = (say, finish) => {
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

/** Talks with a tool in lines of JSON. Null when it ends, fails or says too much or for too long before it is done. */
async function converse(line: string, folder: string, talk: Talk): Promise<Answer> {
  const child = await start(shellFor(line), { cwd: folder });
  const { promise, resolve } = Promise.withResolvers<Answer>();
  let done = false;
  const finish = (answer: Answer) => {
    done = true;
    resolve(answer);
  };
  const fail = () => finish(null);
  const timer = setTimeout(fail, TIMEOUT);
  child.on("error", fail).on("close", fail);
  const closed = new Promise((resolve) => child.once("close", () => resolve(true)));
  child.stdin.on("error", fail);
  child.stderr.resume();

  const listen = talk((message) => child.stdin.write(`${JSON.stringify(message)}\n`), finish);
  let bytes = 0;
  let unfinished = "";
  child.stdout.on("data", (text: string) => {
    bytes += Buffer.byteLength(text);
    if (bytes > MOST_OUTPUT) fail();
    const lines = (unfinished + text).split("\n");
    unfinished = lines.pop()!;
    for (const heard of lines.map((line) => recordOf(readJson(line)))) {
      if (heard && !done) listen(heard);
    }
  });
  try {
    return await promise;
  } finally {
    clearTimeout(timer);
    child.stdin.end();
    // Claude Code deletes what it keeps of a running program only when it ends by itself.
    if (!(await Promise.race([closed, pause(1000, false)]))) endTree(child);
  }
}
