import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { readJson, recordOf, recordsOf } from "../domain/json.ts";
import { checkedModelSelection, modelCatalogOf } from "../domain/models.ts";
import type { Agent, AgentCatalog } from "../domain/types.ts";
import type { Message, Talk } from "./driver.ts";
import { DRIVERS } from "./drivers.ts";
import { endTree, shellFor, start } from "./process.ts";

const TIMEOUT = 20_000;
const MOST_OUTPUT = 2_000_000;

/** The models that the agent's account offers, asked of its own tool, which the given command line starts. */
export async function readAgentCatalog(agent: Agent, tool: string | null): Promise<AgentCatalog> {
  const answer = tool && (await ask(agent, tool).catch(() => null));
  if (answer) return catalogFromAgent(agent, answer);
  return { checkedAt: new Date().toISOString(), available: false, models: [] };
}

/** The model list in what an agent's own command-line tool answers. */
export function catalogFromAgent(agent: Agent, answer: Message): AgentCatalog {
  const { listedIn, read } = DRIVERS[agent].tool.models;
  const models = recordsOf(answer[listedIn])
    .filter((entry) => entry.hidden !== true)
    .map((entry) => read(entry, answer));
  return modelCatalogOf({ checkedAt: new Date().toISOString(), available: true, models })!;
}

/** What a task's choice adds to its agent's command line. */
export function modelFlags(selection: unknown): string {
  const choice = checkedModelSelection(selection);
  return choice ? DRIVERS[choice.agent].tool.models.flags(choice) : "";
}

async function ask(agent: Agent, tool: string): Promise<Message | null> {
  const { options, talk } = DRIVERS[agent].tool.models;
  const folder = await mkdtemp(join(tmpdir(), "tavrenly-models-"));
  try {
    const given = await options(folder);
    return given ? await converse(`${tool} ${given}`, folder, talk) : null;
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
  }
}

/** Talks with a tool in lines of JSON. Null when it ends, fails or says too much or for too long before it is done. */
async function converse(line: string, folder: string, talk: Talk): Promise<Message | null> {
  const child = await start(shellFor(line), { cwd: folder });
  const { promise, resolve } = Promise.withResolvers<Message | null>();
  let done = false;
  const finish = (answer: Message | null) => {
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
