import { setTimeout as wait } from "node:timers/promises";
import { refusedStepUp } from "../account/codes.ts";
import { cloudOrigin, hasHost } from "../account/service.ts";
import { deviceIdFor, offeredDevice, runsHere } from "../agents/this-device.ts";
import { AGENT_LABEL } from "../domain/agents.ts";
import { deviceOnline } from "../domain/computers.ts";
import type { Agent, Device, LaunchRequest, Surface, Task } from "../domain/types.ts";
import { MODE } from "../process/mode.ts";
import { store } from "../store/facade.ts";
import { pickComputer, userComputers } from "./computers.ts";
import { refuse } from "./refusal.ts";

/** The computer to ask for a session on the task; null for this one. */
export async function launchComputer(task: Task, agent: Agent, named?: string): Promise<Device | null> {
  const { list, hereId } = await userComputers();
  const project = task.projectId ? await store.getProject(task.projectId) : null;
  const pinnedId = deviceIdFor(task.deviceId, project?.deviceId);
  const pinned = list.find(({ id }) => id === pinnedId);
  if (named !== undefined) {
    const picked = pickComputer(named, list);
    if (!pinnedId || pinnedId === picked.id) return picked.id === hereId ? null : picked;
    refuse(
      `${task.key} runs on ${pinned?.name ?? "another computer"} only. Ask that one, or the user picks another computer in its details.`,
    );
  }
  if (MODE === "desktop") {
    if (runsHere(pinnedId)) return null;
    return (
      pinned ??
      refuse(
        `${task.key} runs on a computer that isn't signed in any more. The user picks another in its details.`,
      )
    );
  }
  const offered = offeredDevice(task, project, list, agent).deviceId;
  return (
    list.find(({ id }) => id === offered) ??
    refuse(
      "None of the user's computers is signed in to Tavrenly. Sessions run on a computer with the Tavrenly desktop app.",
    )
  );
}

/** The page of the hosted app that shows the task. */
export function cloudTaskLink({ projectId, key }: Task): string {
  const page = projectId ? `/project/${encodeURIComponent(projectId)}` : "/inbox";
  return `${cloudOrigin()}${page}?task=${key}`;
}

const LOOK_AGAIN = 1500;
const LOOKS = 8;

/** Asks another computer to start the agent, and tells what came of it within some seconds. */
export async function requestLaunch(
  task: Task,
  agent: Agent,
  surface: Surface | null,
  computer: Device,
): Promise<string> {
  const { name, remoteStart } = computer;
  const { key } = task;
  if (remoteStart === "off") {
    return `${name} refuses sessions asked for from elsewhere. The user starts ${key} there, or changes that in Tavrenly on ${name} (Settings → General). Tell the user; don't ask again.`;
  }
  const [orAtLink, tell] = hasHost()
    ? [`, or at ${cloudTaskLink(task)} with their code`, "Give the user that link"]
    : ["", "Tell the user"];
  const needsCode = `${name} takes sessions from elsewhere only with the user's two-factor code, which you can't give. The user starts ${key} there with Start${orAtLink}; to let you ask, they switch its Two-factor code off in Tavrenly on ${name} (Settings → General). ${tell}; don't ask again.`;
  if (computer.remoteCode) return needsCode;

  let request: LaunchRequest;
  try {
    const wanted = { deviceId: computer.id, taskId: task.id, agent, surface };
    request = await store.createLaunchRequest({ ...wanted, via: "agent", kind: "start" });
  } catch (failure) {
    const { message } = failure as Error;
    return refusedStepUp(message) ? needsCode : refuse(message);
  }
  for (let look = 0; look < LOOKS && request.status === "pending"; look++) {
    await wait(LOOK_AGAIN);
    // It was sent: an agent that heard of a failure would ask again.
    const requests = await store.listLaunchRequests({ taskId: task.id, limit: 20 }).catch(() => []);
    request = requests.find(({ id }) => id === request.id) ?? request;
  }

  const { status, sessionId, note } = request;
  const work = `${AGENT_LABEL[agent]} on ${key}`;
  if (status === "launched") {
    const session = sessionId ? ` (session ${sessionId})` : "";
    return `${name} started ${work}${session}. It reports back here as it works.`;
  }
  if (status !== "pending") {
    return `${name} didn't start ${work}: ${note || status}. Tell the user; don't ask again.`;
  }
  if (remoteStart === "ask" || (surface ?? task.runIn) === "cloud") {
    return `Asked ${name}: ${work} waits for the user to allow it in Tavrenly there (up to 10 minutes). Tell the user; don't ask again.`;
  }
  const away = deviceOnline(computer)
    ? ""
    : "; it hasn't been online in the last few minutes, and the request waits there for 10 minutes";
  return `Sent to ${name}, which starts ${work} as soon as it sees the request${away}.`;
}
