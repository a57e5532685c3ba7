import { basename } from "node:path";
import { execLine, openUrl } from "../agents/process.ts";
import { cliCommand, lacksCommand } from "../agents/tools.ts";
import { deviceConfig } from "../device/config.ts";
import { issueSessionToken } from "../device/tokens.ts";
import { AGENT_LABEL, APP_LABEL, CLOUD_LABEL, desktopStartText, NO_CLOUD } from "../domain/agents.ts";
import { endingOf } from "../domain/counts.ts";
import { nowStamp } from "../domain/dates.ts";
import { isLiveSession } from "../domain/sessions.ts";
import { cut, safeText } from "../domain/text.ts";
import type { Agent, Session, Task } from "../domain/types.ts";
import { store, together } from "../store/facade.ts";
import { cloudPrompt, firstPrompt, launchMaterial } from "./material.ts";
import { openTerminal } from "./terminal.ts";

// The places where an agent can start on a task: a terminal, its own desktop app, its cloud service.

export type Opening = {
  session: Session;
  task: Task;
  /** Where the agent works. */
  folder: string;
  /** Where what it is started with is written. */
  scripts: string;
  title: string;
  /** Why it starts, in words that end a sentence. */
  reason: string;
  /** The environment of Codex cloud that its project runs in. */
  codexEnv: string;
};

/** Where the agents' cloud services show their sessions. */
export const CLOUD_PAGE: Record<Agent, string> = {
  claude: "https://claude.ai/code",
  codex: "https://chatgpt.com/codex",
};
const CODEX_TASK_LINK = /https:\/\/chatgpt\.com\/codex\/tasks\/[\w-]+/;

export const isCodexTaskLink = (url: string | null): url is string =>
  url !== null && CODEX_TASK_LINK.exec(url)?.[0] === url;

/** Opens the session's agent and answers what to tell the user. It fails with why that didn't work. */
export function openAgent(opening: Opening): Promise<string> {
  const { agent, surface } = opening.session;
  if (surface === "terminal") return inTerminal(opening);
  if (surface === "desktop") return inApp(opening);
  return agent === "codex" ? inCodexCloud(opening) : inClaudeCloud(opening);
}

const thisComputer = () => safeText(deviceConfig().name, 80) || "this computer";

function throwIf(problem: string | null): void {
  if (problem) throw new Error(problem);
}

const REVIEW_HOOKS =
  "The first time, Codex asks you to review Tavrenly's hooks: choose “Trust all and continue” in its terminal, so Tavrenly hears when it waits for you and when it ends.";

async function inTerminal({ session, task, folder, scripts, title, reason }: Opening): Promise<string> {
  const { id, agent } = session;
  const token = issueSessionToken(id, task.id, endingOf(task));
  const material = await launchMaterial({ scripts, session, task, kind: "start", token, folder });
  const text = `Opened ${AGENT_LABEL[agent]} in a terminal on ${thisComputer()}: ${reason}. Waiting for the agent to check in.`;
  await store.addSessionEvent(id, "started", text);
  throwIf(await openTerminal({ scripts, folder, title, token, ...material }));
  const message = `Started ${task.key} in a new terminal`;
  const isFirstTime = agent === "codex" && material.after && !deviceConfig().codexHooksSeen;
  return isFirstTime ? `${message}. ${REVIEW_HOOKS}` : message;
}

async function inApp({ session: { id, agent }, task, folder, reason }: Opening): Promise<string> {
  const app = APP_LABEL[agent];
  const text = `Opened in the ${app} on ${thisComputer()} (${reason}). Send the first message there to start.`;
  await store.addSessionEvent(id, "opened", text);
  await store.addSessionEvent(id, "send_prompt", desktopStartText(agent));
  const prompt = firstPrompt(task, id);
  throwIf(
    await openUrl(
      agent === "claude"
        ? `claude://code/new?${new URLSearchParams({ folder, q: prompt })}`
        : `codex://new?${new URLSearchParams({ path: folder, prompt })}`,
    ),
  );
  return `Opened ${task.key} in the ${app}. Press Enter or select Send there to start.`;
}

async function inCodexCloud({ session, task, folder, reason, codexEnv }: Opening): Promise<string> {
  await store.addSessionEvent(session.id, "sending", `Sending it to ${CLOUD_LABEL.codex}: ${reason}`);
  // It takes a minute or two, for which nobody should have to wait.
  sendToCodexCloud(session.id, task, folder, codexEnv).catch((failure) =>
    console.error("[ombrisk] Codex cloud send failed", failure),
  );
  return `Sending ${task.key} to ${CLOUD_LABEL.codex}`;
}

async function sendToCodexCloud(sessionId: string, task: Task, folder: string, environment: string) {
  const { code, stdout, stderr } = await execLine(
    `${cliCommand("codex")} cloud exec --env "${environment}" -`,
    { cwd: folder, input: cloudPrompt(task), timeout: 120_000 },
  );
  const url = CODEX_TASK_LINK.exec(stdout)?.[0];
  const session = await store.getSession(sessionId);
  if (!session || !isLiveSession(session)) {
    // The user closed it meanwhile, but may want to look at what goes on there all the same.
    if (session && url) await store.updateSession(sessionId, { url });
    return;
  }
  if (code === 0 && url) {
    const text = `Codex cloud took it on in the ${safeText(environment, 100)} environment`;
    await together(
      ["updateSession", sessionId, { status: "running", url }],
      ["addSessionEvent", sessionId, "started", text],
    );
    return;
  }
  const lastLine = (output: string) => output.trim().split("\n").at(-1);
  const said = lacksCommand(stderr) ? NO_CLOUD : lastLine(stderr) || lastLine(stdout);
  const note = cut(said || `codex cloud exec stopped (${code})`, 2000);
  await together(
    ["updateSession", sessionId, { status: "failed", endedAt: nowStamp(), note }],
    ["addSessionEvent", sessionId, "failed", note],
  );
}

async function inClaudeCloud({ session, task, folder, scripts, title, reason }: Opening): Promise<string> {
  const command = `${cliCommand("claude")} --cloud "${safeText(cloudPrompt(task), 3000)}"`;
  throwIf(await openTerminal({ scripts, folder, title, command }));
  const text = `Sent to ${CLOUD_LABEL.claude} from a terminal in ${basename(folder)}: ${reason}`;
  await together(
    ["updateSession", session.id, { status: "running", url: CLOUD_PAGE.claude }],
    ["addSessionEvent", session.id, "started", text],
  );
  return `Sending ${task.key} to ${CLOUD_LABEL.claude}. The terminal shows its link.`;
}
