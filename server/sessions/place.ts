import { existsSync, mkdirSync, readdirSync, renameSync } from "node:fs";
import { join } from "node:path";
import { DRIVERS } from "../agents/driver.ts";
import { runsHere } from "../agents/this-device.ts";
import { localTools, toolsCheckedAt } from "../agents/tools.ts";
import { areaFolder, projectFolder } from "../device/bindings.ts";
import { deviceConfig } from "../device/config.ts";
import { workspacesDir } from "../device/data-dir.ts";
import { folderProblem, safeStat } from "../device/folders.ts";
import { APP_LABEL, CLOUD_LABEL, surfaceOf, TRUST_FIRST } from "../domain/agents.ts";
import { isTaskKey } from "../domain/tasks.ts";
import { safeText } from "../domain/text.ts";
import type { Agent, Session, Surface, Task } from "../domain/types.ts";
import { MODE } from "../process/mode.ts";

// Where a task's sessions work and run, as every screen and request can tell before one starts.

type Placed = Pick<Task, "key" | "folder" | "projectId" | "areaId">;
type Dated = Pick<Task, "createdAt">;

/** Why the task can't be started by its key, which becomes a part of paths and commands. */
export function taskKeyProblem(key: string): string | null {
  if (isTaskKey(key)) return null;
  return `The task key ${safeText(key, 20)} isn't in the expected shape, so Tavrenly won't start it.`;
}

const chosenFolder = ({ folder, projectId, areaId }: Placed) =>
  folder || projectFolder(projectId) || areaFolder(areaId);

/** The folder in which a session of the task would work. It may not exist. */
export function plannedFolder(task: Placed): string | null {
  if (taskKeyProblem(task.key)) return null;
  return chosenFolder(task) ?? join(workspacesDir(), task.key.toLowerCase());
}

/** The planned folder, ready to work in. `isFirst` for the task's first session, which finds no older task's files. */
export function resolveFolder(task: Placed & Dated, isFirst = false): { folder: string } | { error: string } {
  const folder = plannedFolder(task);
  if (!folder) return { error: "Invalid task key" };
  if (!chosenFolder(task)) {
    try {
      if (isFirst) setLeftoversAside(folder, task);
    } catch {
      return {
        error: `The folder ${folder} holds files of an older task with this key, and a program still uses them. Close it, then try again.`,
      };
    }
    mkdirSync(folder, { recursive: true });
    return { folder };
  }
  const problem = folderProblem(folder);
  if (!problem) return { folder };
  const place = task.folder ? "in the task's details" : "in Settings → Projects";
  return { error: `Can't use the folder ${folder}: ${problem} Change it ${place}.` };
}

/** A key comes back once the newest task is deleted or a plan begins anew: what the last one left isn't this one's. */
function setLeftoversAside(folder: string, { createdAt }: Dated): void {
  const made = safeStat(folder)?.birthtimeMs;
  if (!made || made >= Date.parse(createdAt) || readdirSync(folder).length === 0) return;
  let number = 1;
  while (existsSync(`${folder}-old-${number}`)) number++;
  renameSync(folder, `${folder}-old-${number}`);
}

export function plannedSurface({ runIn }: Pick<Task, "runIn">, agent: Agent): Surface {
  return surfaceOf(runIn, toolsCheckedAt() ? localTools()[agent] : null);
}

/** Why written changes can't reach the session's agent, wherever it runs. */
export function changesSurfaceProblem({ agent, surface }: Pick<Session, "agent" | "surface">): string | null {
  if (surface === "terminal") return null;
  const place = surface === "cloud" ? CLOUD_LABEL[agent] : `the ${APP_LABEL[agent]}`;
  return `This session runs in ${place}. Open it there and write your changes to the agent.`;
}

/** Why the session can't take written changes from here. */
export function reopenProblem(session: Pick<Session, "agent" | "surface" | "deviceId">): string | null {
  if (MODE !== "desktop") {
    return "Ask for changes in the Tavrenly desktop app, which opens terminals on your computer.";
  }
  const problem = changesSurfaceProblem(session);
  if (problem) return problem;
  if (runsHere(session.deviceId)) return null;
  return "This session ran on another computer. Ask for the changes in Tavrenly there.";
}

/** Answers the agent's question whether the user trusts the folder, unless they want to do it themselves. */
export function trustAhead(agent: Agent, folder: string): void {
  if (!deviceConfig().trustFolders) return;
  try {
    DRIVERS[agent].settings.trust(folder);
  } catch (failure) {
    console.error("[ombrisk] couldn't answer the folder question ahead", failure);
  }
}

/** Whether the agent will still ask that in a terminal. */
export const asksForTrust = (agent: Agent, folder: string): boolean =>
  DRIVERS[agent].settings.trustCheck?.()(folder) ?? false;

export function withTrustHint(message: string, hint: boolean): string {
  if (!hint) return message;
  return `${message}${message.endsWith(".") ? "" : "."} ${TRUST_FIRST}`;
}
