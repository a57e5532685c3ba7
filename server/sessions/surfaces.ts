import { basename } from "node:path";
import { DRIVERS } from "../agents/driver.ts";
import type { CloudTasks } from "../agents/launch-material.ts";
import { openUrl } from "../agents/process.ts";
import { cliCommand } from "../agents/tools.ts";
import { deviceConfig } from "../device/config.ts";
import { issueSessionToken } from "../device/tokens.ts";
import { AGENT_LABEL, APP_LABEL, CLOUD_LABEL, desktopStartText } from "../domain/agents.ts";
import { endingOf } from "../domain/counts.ts";
import { nowStamp } from "../domain/dates.ts";
import { isLiveSession } from "../domain/sessions.ts";
import { cut, safeText } from "../domain/text.ts";
import type { Project, Session, Task } from "../domain/types.ts";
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
  project: Project | null;
};

/** Opens the session's agent and answers what to tell the user. It fails with why that didn't work. */
export function openAgent(opening: Opening): Promise<string> {
  const { agent, surface } = opening.session;
  if (surface === "terminal") return inTerminal(opening);
  if (surface === "desktop") return inApp(opening);
  const { cloud } = DRIVERS[agent].launch;
  return cloud.tasks ? inBackground(opening, cloud.tasks) : fromTerminal(opening, cloud);
}

const thisComputer = () => safeText(deviceConfig().name, 80) || "this computer";

function throwIf(problem: string | null): void {
  if (problem) throw new Error(problem);
}

async function inTerminal({ session, task, folder, scripts, title, reason }: Opening): Promise<string> {
  const { id, agent } = session;
  const token = issueSessionToken(id, task.id, endingOf(task), task.doneWhen);
  const material = await launchMaterial({ scripts, session, task, kind: "start", token, folder });
  const text = `Opened ${AGENT_LABEL[agent]} in a terminal on ${thisComputer()}: ${reason}. Waiting for the agent to check in.`;
  await store.addSessionEvent(id, "started", text);
  throwIf(await openTerminal({ scripts, folder, title, token, ...material }));
  const message = `Started ${task.key} in a new terminal`;
  return material.hint ? `${message}. ${material.hint}` : message;
}

async function inApp({ session: { id, agent }, task, folder, reason }: Opening): Promise<string> {
  const app = APP_LABEL[agent];
  const text = `Opened in the ${app} on ${thisComputer()} (${reason}). Send the first message there to start.`;
  await store.addSessionEvent(id, "opened", text);
  await store.addSessionEvent(id, "send_prompt", desktopStartText(agent));
  throwIf(await openUrl(DRIVERS[agent].launch.appLink.start(folder, firstPrompt(task, id))));
  return `Opened ${task.key} in the ${app}. Press Enter or select Send there to start.`;
}

async function inBackground(opening: Opening, tasks: CloudTasks): Promise<string> {
  const { session, task, reason } = opening;
  const cloud = CLOUD_LABEL[session.agent];
  await store.addSessionEvent(session.id, "sending", `Sending it to ${cloud}: ${reason}`);
  // It takes a minute or two, for which nobody should have to wait.
  sendTask(opening, tasks).catch((failure) => console.error(`[ombrisk] ${cloud} send failed`, failure));
  return `Sending ${task.key} to ${cloud}`;
}

async function sendTask({ session: { id, agent }, task, folder, project }: Opening, { send }: CloudTasks) {
  const sent = await send(cliCommand(agent), cloudPrompt(task), folder, project);
  const { url } = sent;
  const session = await store.getSession(id);
  if (!session || !isLiveSession(session)) {
    // The user closed it meanwhile, but may want to look at what goes on there all the same.
    if (session && url) await store.updateSession(id, { url });
    return;
  }
  if ("started" in sent) {
    await together(
      ["updateSession", id, { status: "running", url }],
      ["addSessionEvent", id, "started", sent.started],
    );
    return;
  }
  const note = cut(sent.problem, 2000);
  await together(
    ["updateSession", id, { status: "failed", endedAt: nowStamp(), note }],
    ["addSessionEvent", id, "failed", note],
  );
}

async function fromTerminal(opening: Opening, { page, send }: { page: string; send: string }) {
  const { session, task, folder, scripts, title, reason } = opening;
  const { id, agent } = session;
  const command = `${cliCommand(agent)} ${send} "${safeText(cloudPrompt(task), 3000)}"`;
  throwIf(await openTerminal({ scripts, folder, title, command }));
  const text = `Sent to ${CLOUD_LABEL[agent]} from a terminal in ${basename(folder)}: ${reason}`;
  await together(
    ["updateSession", id, { status: "running", url: page }],
    ["addSessionEvent", id, "started", text],
  );
  return `Sending ${task.key} to ${CLOUD_LABEL[agent]}. The terminal shows its link.`;
}
