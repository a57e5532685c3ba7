import { runCommand } from "../agents/process.ts";
import { cliCommand, localTools } from "../agents/tools.ts";
import { deviceConfig } from "../device/config.ts";
import { nowStamp } from "../domain/dates.ts";
import { amountOf, readJson, recordOf, recordsOf } from "../domain/json.ts";
import { cut } from "../domain/text.ts";
import type { Session } from "../domain/types.ts";
import { store, together } from "../store/facade.ts";
import { finishTask } from "./lifecycle.ts";
import { isCodexTaskLink } from "./surfaces.ts";

const MINUTE = 60_000;

/** Hands over what Codex cloud has done since the last look. Nobody there can tell the planner. */
export async function pollCodexCloud(): Promise<void> {
  const { deviceId } = deviceConfig();
  if (!deviceId || !localTools().codex.cli) return;
  const running = { status: ["running"], surface: "cloud", agent: "codex", deviceId } as const;
  const sessions = (await store.listSessions(running)).filter(({ url }) => isCodexTaskLink(url));
  if (sessions.length === 0) return;

  const listed = await runCommand(`${cliCommand("codex")} cloud list --json --limit 20`, MINUTE);
  const tasks = recordsOf(recordOf(readJson(listed))?.tasks);
  for (const { id: sessionId, url } of sessions) {
    const task = tasks.find(({ url: link, id }) => link === url || (id && url?.endsWith(`/${id}`)));
    const session = task && (await store.getSession(sessionId));
    if (session?.status === "running") await follow(session, task!);
  }
}

async function follow(session: Session, task: Record<string, unknown>): Promise<void> {
  if (task.status === "ready" || task.status === "applied") {
    await finishTask(session.taskId, { session, by: "cloud", summary: summaryOf(task) });
  } else if (task.status === "error") {
    const note = "Codex cloud couldn't finish it";
    await together(
      ["updateSession", session.id, { status: "closed", endedAt: nowStamp(), note }],
      ["addSessionEvent", session.id, "closed", note],
    );
  }
}

function summaryOf({ title, summary }: Record<string, unknown>): string {
  const { files_changed, lines_added, lines_removed } = recordOf(summary) ?? {};
  const [files, added, removed] = [files_changed, lines_added, lines_removed].map((count) =>
    amountOf(count, Number.MAX_SAFE_INTEGER),
  );
  const name = typeof title === "string" ? cut(title, 300) : "";
  if (!files) return name ? `Codex cloud finished: ${name}` : "Codex cloud finished";
  if (!name) {
    return files === 1
      ? `Codex cloud finished, +${added} −${removed} in 1 file`
      : `Codex cloud finished, +${added} −${removed} in ${files} files`;
  }
  return files === 1
    ? `Codex cloud finished: ${name}, +${added} −${removed} in 1 file`
    : `Codex cloud finished: ${name}, +${added} −${removed} in ${files} files`;
}
