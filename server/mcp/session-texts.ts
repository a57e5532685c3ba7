import { computersOff } from "../agents/this-device.ts";
import { AGENT_LABEL, APP_LABEL, CLOUD_LABEL } from "../domain/agents.ts";
import { computerNeeded } from "../domain/computers.ts";
import { isLiveSession } from "../domain/sessions.ts";
import type { Device, Session, SessionReport, SessionStatus, Task } from "../domain/types.ts";
import { sessionUse, usageText } from "../domain/usage.ts";
import { store } from "../store/facade.ts";
import { lastSeenText } from "./computers.ts";
import { reportCounts } from "./report-texts.ts";
import { joined, stampText } from "./texts.ts";

export const SESSION_STATUS_TEXT: Record<SessionStatus, string> = {
  starting: "starting",
  running: "running",
  finished: "finished, waiting for the user's review",
  done: "reviewed and done",
  closed: "closed",
  failed: "failed",
};

/** Says of a session whose agent rests with its computer that it does. */
export const restingTextOf = (devices: readonly Device[]) => {
  const off = computersOff(devices);
  return (session: Session): string | null => {
    const computer = computerNeeded(session, off);
    return computer && `its computer isn't online (${lastSeenText(computer)})`;
  };
};

/** Each session on a line, with what it handed back. */
export async function sessionLines(
  sessions: readonly Session[],
  tasks: ReadonlyMap<number, Task>,
): Promise<string[]> {
  const [reports, devices] = await Promise.all([
    store.reportsForSessions(sessions.map(({ id }) => id)),
    store.listDevices(),
  ]);
  const names = new Map(devices.map(({ id, name }) => [id, name]));
  const restingText = restingTextOf(devices);
  return sessions.map((session) => {
    const task = tasks.get(session.taskId);
    const report = reports.get(session.id)?.[0];
    const usage = usageText(sessionUse(session));
    const counts = report ? reportCounts(report) : "";
    const line = joined([
      `Session ${session.id}`,
      task ? `${task.key} ${task.title}` : `task #${session.taskId}`,
      `${AGENT_LABEL[session.agent]} ${where(session, names)}`,
      restingText(session) ?? SESSION_STATUS_TEXT[session.status],
      stampText(timeOf(session, report)),
      report && report.outcome !== "done" && `handed back ${report.outcome}`,
      session.note,
    ]);
    return joined([counts ? `${line} (${counts})` : line, usage && `used ${usage}`]);
  });
}

function where({ agent, surface, deviceId }: Session, computers: ReadonlyMap<string, string>): string {
  if (surface === "cloud") return `in ${CLOUD_LABEL[agent]}`;
  const place = surface === "desktop" ? `in the ${APP_LABEL[agent]}` : "in a terminal";
  return deviceId ? `${place} on ${computers.get(deviceId) ?? "another computer"}` : place;
}

/** When the session came to be what it is: one that was sent back runs since then. */
function timeOf(session: Session, report: SessionReport | undefined): string {
  const sentBack = isLiveSession(session) ? report?.changesAt : null;
  return sentBack ?? session.finishedAt ?? session.endedAt ?? session.startedAt;
}
