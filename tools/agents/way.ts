import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync } from "node:fs";
import { delimiter, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { Worker } from "node:worker_threads";
import { pathWith } from "../../platform/path.ts";
import { attentionOf, QUIET_MS } from "../../server/domain/attention.ts";
import type { Agent, AppState, Session } from "../../server/domain/types.ts";
import { sessionTokens, tokenTotal } from "../../server/domain/usage.ts";
import { newFolder, startApp, stopApps } from "../../tests/app.ts";
import { act, check, sumUp } from "./checks.ts";
import { playModel, type Step } from "./model.ts";
import { OWN_HOOK, setUp } from "./set-up.ts";
import { Terminal } from "./terminal.ts";

// One agent's whole way with the planner. `npm run agents` gives it a machine of its own.

const [agent, programs] = process.argv.slice(2) as [Agent, string];
const isClaude = agent === "claude";

const call = (name: string, given: object = {}): Step => ({
  call: name,
  with: { task: "$task", session: "$session", ...given },
});
const GREENS = ["Light", "Dark"].map((label) => ({ label, description: label }));
const OWN_QUESTION = { question: "Which green?", header: "Green", options: GREENS, multiSelect: false };
const HELPER = { description: "Dries it", prompt: "Rub the yard", subagent_type: "general-purpose" };

const model = await playModel(agent, [
  {
    when: "the user reviewed your work",
    steps: [call("start_task"), call("finish_task", { summary: "It is red." }), { say: "Handed back." }],
  },
  { when: "Task title: Wash", steps: [call("start_task"), { say: "With soap?" }] },
  {
    when: "Task title: Paint",
    steps: [
      call("start_task"),
      { run: "echo one > one.txt" },
      { run: "echo two > two.txt" },
      call("ask_user", { question: "Blue or red?" }),
      ...(isClaude ? [{ tool: "AskUserQuestion", with: { questions: [OWN_QUESTION] } }] : []),
      call("finish_task", { summary: "It is blue." }),
      call("get_task"),
      { say: "Handed back." },
    ],
  },
  { when: "Is it dry?", steps: ["overloaded"] },
  { when: "Scrub it", steps: [{ run: "echo three > three.txt" }, { say: "Scrubbed." }] },
  { when: "Dry it", steps: [{ tool: "Agent", with: HELPER }, { say: "It dries." }] },
  { when: HELPER.prompt, steps: [{ run: "sleep 5" }, { say: "Dry." }] },
  // Claude Code gives a server up that it finds gone three times.
  { when: "Anything on?", steps: [...Array<Step>(4).fill({ call: "list_events" }), { say: "No." }] },
  { when: "What is planned", steps: [{ call: "get_overview" }, { say: "Nothing much." }] },
]);

const folder = newFolder({ remoteAnswers: true });
const home = join(folder, "home");
const work = join(home, "work");
mkdirSync(work);
execFileSync("git", ["init", "-q", work]);
process.env.PATH = [programs, process.env.PATH].join(delimiter);
const env = { ...setUp(agent, home, model.url), TMUX_TMPDIR: join(folder, "tmp") };
// This process looks at the same plan, files and terminals as the planner.
Object.assign(process.env, env, { HOME: home, OMBRISK_DB: join(folder, "data/ombrisk.db") });
const start = (port = "0") =>
  startApp({
    seed: "empty",
    folder,
    env: { ...env, PORT: port, PATH: pathWith("windows"), TAVRENLY_STAND_INS: "" },
  });
const app = await start();
const { store } = await import("../../server/store/facade.ts");
const { scanOtherSessions, attachedConversations } = await import("../../server/sessions/outside.ts");

async function newTask(title: string) {
  const { key = "" } = await app.actions.createTaskAction({ title });
  const { id: taskId } = (await store.getTask(key))!;
  await app.actions.updateTaskAction(taskId, { folder: work });
  const session = async (): Promise<Session> => (await store.listSessions({ taskId }))[0]!;
  const events = async () => store.sessionEvents((await session()).id);
  /** For what fell short. */
  const said = async () => (await events()).map(({ kind, text }) => `${kind}: ${text.slice(0, 80)}`);
  return {
    taskId,
    session,
    events,
    isBack: async () => (await session()).status === "finished" || said(),
    isOver: async () => (await session()).status === "closed" || said(),
    waits: async () => attentionOf(await events())?.kind === "waiting" || said(),
    said,
  };
}

const asks = async () => ((await (await app.request("/api/state")).json()) as AppState).asks;
const asksFor = (kind: string, text: string) => async () => {
  const all = await asks();
  return all.some((ask) => ask.kind === kind && ask.text.includes(text)) || all;
};
const answer = async (text: string) => app.actions.answerAskAction((await asks())[0]!.id, text);
const heard = (text: string) => () =>
  model.heard.some(({ result }) => result.includes(text)) || model.heard.at(-1);
const shows = (text: string) => () => Terminal.last!.shown().includes(text);

console.log(`${execFileSync(agent, ["--version"], { encoding: "utf8", stdio: "pipe" }).trim()}`);
const { catalog } = await app.actions.taskModelsAction(agent, null);
await check(
  "is found and signed in, and offers its models",
  () => Boolean(catalog?.models.length) || catalog,
  0,
);
await act("is connected", app.actions.connectAgentAction(agent));

const paint = await newTask(`Paint "the" 'yard' & 100% of <it>`);
await act("starts on a task", app.actions.startSessionAction(paint.taskId, agent));
let terminal = await Terminal.next();
if (!isClaude) {
  await check("has its user trust the planner's hooks", shows("Trust all and continue"));
  terminal.press("2", "Enter");
}
await check("asks for a permission", asksFor("permission", "one.txt"));
await check(
  "asked for nothing before",
  async () => {
    const kinds = (await paint.events()).map(({ kind }) => kind);
    return !kinds.some((kind) => ["waiting", "input", "setup", "error"].includes(kind)) || paint.said();
  },
  0,
);
await act("is allowed that in the planner", answer("allow"));
await check("does it", () => existsSync(join(work, "one.txt")));
await check("runs its user's own hook as well", () => existsSync(join(home, OWN_HOOK)));
await check("asks for another permission", asksFor("permission", "two.txt"));
if (!isClaude) {
  // It asks in one place only.
  await check("says where it waits", shows("Waiting for your answer in Tavrenly"));
  await act("asks in its terminal instead", app.actions.withdrawAskAction((await asks())[0]!.id));
}
await check("shows the question", shows("echo two > two.txt"));
await setTimeout(1000);
terminal.press("Enter");
await check("does that too", () => existsSync(join(work, "two.txt")));
await check("asks a question", asksFor("question", "Blue or red?"));
await act("is given the answer", answer("Blue"));
await check("reads it", heard("Blue"));
if (isClaude) {
  await check("has its own question shown", async () => {
    return attentionOf(await paint.events())?.text.includes("Which green?") || paint.said();
  });
  terminal.press("Enter");
}
await check("hands the task back", paint.isBack);
await check("has what it changed in its report", async () => {
  const report = await store.latestSessionReport((await paint.session()).id);
  return JSON.stringify(report?.diff).includes("two.txt") || report;
});
await check("reads that its session is over", heard("takes no more calls from this session"));
await check(
  "has its tokens counted to the last one",
  async () => {
    const counted = tokenTotal(sessionTokens((await paint.session()).usage));
    return counted === model.used() || `${counted} of ${model.used()}`;
  },
  60,
);

const { id: painting } = await paint.session();
await act("is sent changes", app.actions.requestChangesAction(painting, "Make it red."));
terminal = await Terminal.next();
await check("reads them", heard("Make it red."));
await check("hands the task back again", paint.isBack);
if (!isClaude) {
  const { error } = await app.actions.resumeSessionAction(painting);
  await check("isn't opened in two terminals", () => error?.includes("close that first") || error, 0);
  await terminal.write("/exit");
  await setTimeout(2000);
}
const elsewhere = isClaude ? "If its earlier terminal is still open" : "";
await act("is resumed", app.actions.resumeSessionAction(painting), elsewhere);
terminal = await Terminal.next();
await check("shows what was said before", shows("Handed back."));
await terminal.write("Scrub it.");
await check("asks for a permission though it handed the task back", asksFor("permission", "three.txt"));
await act("is allowed that as well", answer("allow"));
await check("does so", shows("Scrubbed."));
await terminal.write("/exit");
await check("leaves no files behind", () => !existsSync(join(folder, "data/sessions", painting)));
await check("stays handed back", paint.isBack, 0);

const wash = await newTask("Wash the yard");
await act("starts on another task", app.actions.startSessionAction(wash.taskId, agent));
terminal = await Terminal.next();
await check("waits for its user", wash.waits);
await terminal.write("Scrub it.");
await check("asks there too", asksFor("permission", "three.txt"));
await setTimeout(1000);
terminal.press("Escape");
await check("waits again when that is refused in its terminal", wash.waits);
if (isClaude) {
  await terminal.write("Dry it.");
  await check("has an agent in its background", shows("It dries."));
  await setTimeout(1000);
  const isAtWork = async () => attentionOf(await wash.events()) === null || wash.said();
  await check("doesn't wait for its user meanwhile", isAtWork, 0);
  await check("does so afterwards", wash.waits);
}
await terminal.write("/exit");
await check("ends", wash.isOver);
const other = await newTask("Wash the car");
await act("starts on a third task", app.actions.startSessionAction(other.taskId, agent));
terminal = await Terminal.next();
await check("waits there too", other.waits);
terminal.kill();

const { id: washing, cliSessionId } = await wash.session();
await act("is resumed after its end", app.actions.resumeSessionAction(washing));
terminal = await Terminal.next();
await check("waits as before", wash.waits);
await setTimeout(QUIET_MS + 15_000);
await check("has ended there when it was killed", other.isOver);
await check("may do so in silence", wash.waits, 0);

await terminal.write("/clear");
await setTimeout(2000);
await terminal.write("Is it clean?");
await check("begins a new conversation", async () => {
  return ((await wash.session()).cliSessionId !== cliSessionId && shows("Done.")()) || wash.session();
});
// Codex ends the one before a minute later.
if (!isClaude) await setTimeout(65_000);
await check("stays with it", wash.waits);
await terminal.write("/exit");
await check("ends again", wash.isOver);
await act("is resumed once more", app.actions.resumeSessionAction(washing));
terminal = await Terminal.next();
await check("goes on with the new conversation", () => shows("Is it clean?")() && !shows("With soap?")());
// It reads the list of tools a moment later.
await setTimeout(2000);
await app.stop();
await setTimeout(30_000);
const PORT = new URL(app.url).port;
const agentsWait = new Worker(join(import.meta.dirname, "../agents-wait.mjs"), { env: { PORT } });
await terminal.write("Anything on?");
const toldToWait = () => model.heard.filter(({ result }) => result.includes("Try again in a minute.")).length;
await check("is told to wait while the planner is updated", () => toldToWait() === 4 || toldToWait());
await agentsWait.terminate();
await start(PORT);
await terminal.write("Anything on?");
await check("keeps its tools meanwhile", heard("No events from"));
await terminal.write("Is it dry?");
await check("tells of an overload", async () => {
  return attentionOf(await wash.events())?.kind === "capacity" || wash.said();
});

await Terminal.open(work, `${agent} "What is planned?"`);
await check(
  "lists a conversation begun outside, and no other",
  async () => {
    const others = await scanOtherSessions([], await attachedConversations(), Date.now());
    return others.length === 1 || others;
  },
  60,
);
const code = sumUp();
await stopApps();
process.exit(code);
