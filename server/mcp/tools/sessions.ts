import { z } from "zod";
import { LIVE_STATUSES } from "../../domain/sessions.ts";
import type { SessionStatus } from "../../domain/types.ts";
import { store } from "../../store/facade.ts";
import { projectField, taskKeyField } from "../fields.ts";
import { resolveProject, taskByKey } from "../lookups.ts";
import { defineTool } from "../registry.ts";
import { sessionLines } from "../session-texts.ts";

const WITH_STATUS: Record<string, readonly SessionStatus[] | undefined> = {
  waiting: ["finished"],
  running: LIVE_STATUSES,
};

export const listSessions = defineTool({
  name: "list_sessions",
  title: "List agent sessions",
  description:
    "Agent sessions (Claude Code or Codex working on a task), newest first, with where they run and what they handed back. waiting means an agent finished and the user should review it.",
  kind: "read",
  input: {
    status: z.enum(["waiting", "running", "all"]).describe("Default all").optional(),
    project: projectField.optional(),
    task: taskKeyField.optional(),
    limit: z.int().min(1).max(200).describe("Default 20").optional(),
  },
  async handler({ status = "all", limit = 20, ...input }) {
    const task = input.task === undefined ? null : await taskByKey(input.task);
    const project = input.project === undefined ? null : await resolveProject(input.project);
    const [all, sessions] = await Promise.all([
      store.listTasks(),
      store.listSessions({ taskId: task?.id, status: WITH_STATUS[status] }),
    ]);
    const tasks = new Map(all.map((one) => [one.id, one]));
    const found = project
      ? sessions.filter(({ taskId }) => tasks.get(taskId)?.projectId === project.id)
      : sessions;
    if (found.length === 0) return "No sessions match.";
    return (await sessionLines(found.slice(0, limit), tasks)).join("\n");
  },
});
