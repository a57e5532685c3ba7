import { DRIVERS } from "../agents/driver.ts";
import { cliCommand, localTools } from "../agents/tools.ts";
import { deviceConfig } from "../device/config.ts";
import { nowStamp } from "../domain/dates.ts";
import type { Agent } from "../domain/types.ts";
import { store, together } from "../store/facade.ts";
import { finishTask } from "./lifecycle.ts";

/** Hands over what the agent has done in its cloud since the last look. Nobody there can tell the planner. */
export async function pollCloud(agent: Agent): Promise<void> {
  const { tasks } = DRIVERS[agent].launch.cloud;
  const { deviceId } = deviceConfig();
  if (!tasks || !deviceId || !localTools()[agent].cli) return;
  const running = { status: ["running"], surface: "cloud", agent, deviceId } as const;
  const sessions = (await store.listSessions(running)).filter(({ url }) => tasks.isLink(url));
  if (sessions.length === 0) return;

  const resultOf = await tasks.look(cliCommand(agent));
  for (const { id, url } of sessions) {
    const result = resultOf(url!);
    const session = result && (await store.getSession(id));
    if (!result || session?.status !== "running") continue;
    if ("summary" in result) {
      await finishTask(session.taskId, { session, by: "cloud", summary: result.summary });
    } else {
      await together(
        ["updateSession", id, { status: "closed", endedAt: nowStamp(), note: result.problem }],
        ["addSessionEvent", id, "closed", result.problem],
      );
    }
  }
}
