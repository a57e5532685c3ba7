import { z } from "zod";
import { AGENT_LABEL, SURFACE_LABEL, SURFACES } from "../../domain/agents.ts";
import { LIVE_STATUSES } from "../../domain/sessions.ts";
import { MODE } from "../../process/mode.ts";
import { askForChanges, askToStart } from "../../sessions/approvals.ts";
import { installProblem } from "../../sessions/launch.ts";
import { changesProblem } from "../../sessions/lifecycle.ts";
import { plannedSurface } from "../../sessions/place.ts";
import { store } from "../../store/facade.ts";
import { agentField, taskKeyField } from "../fields.ts";
import { cloudTaskLink, launchComputer, requestLaunch } from "../launch-requests.ts";
import { taskByKey } from "../lookups.ts";
import { refuse } from "../refusal.ts";
import { defineTool } from "../registry.ts";
import { SESSION_STATUS_TEXT } from "../session-texts.ts";
import { refuseHumanTask, taskAgent } from "../session-work.ts";

const WHO_DECIDES =
  MODE === "web"
    ? "It goes to `computer` (list_computers), else to the task's computer, else the default one, which does what its own settings say: starts it, asks the user there, or refuses. A computer that takes such requests only with the user's two-factor code can't take one from you: then the answer gives a link where the user starts it."
    : "On this computer the user allows it in the Tavrenly app first (the request expires after 10 minutes). With `computer`, another of the user's computers (list_computers) does what its own settings say: starts it, asks the user there, or refuses.";

export const startSession = defineTool({
  name: "start_session",
  title: "Start agent session",
  description: `Ask to start Claude Code or Codex working on a task on one of the user's computers: in a terminal or the agent's desktop app there, in the task's folder, or in the agent's cloud (Claude Code on the web, Codex cloud); where the task says unless \`where\` is given. ${WHO_DECIDES}`,
  kind: "launch",
  input: {
    task: taskKeyField,
    agent: agentField.optional(),
    where: z
      .enum(SURFACES)
      .describe(
        "terminal, desktop (the Claude or Codex app, with the first message written for the user to send) or cloud",
      )
      .optional(),
    computer: z.string().max(200).describe("The computer's name or id from list_computers").optional(),
  },
  async handler({ where: surface = null, ...input }) {
    const task = await taskByKey(input.task);
    const { key } = task;
    refuseHumanTask(task);
    const live = await store.listSessions({ taskId: task.id, status: LIVE_STATUSES });
    if (live.length > 0) refuse(`${key} already has a running session.`);
    const agent = input.agent ?? (await taskAgent(task));
    const computer = await launchComputer(task, agent, input.computer);
    if (computer) return requestLaunch(task, agent, surface, computer);

    const missing = installProblem(agent, surface ?? plannedSurface(task, agent));
    if (missing) refuse(missing);
    const approval = await askToStart(task, { agent, surface, from: "agent" });
    if (!approval) refuse(`${key} can't run on this computer.`);
    const place = SURFACE_LABEL[approval.surface].toLowerCase();
    const cloud =
      approval.surface === "cloud"
        ? " Cloud sessions can't report back to Tavrenly; the user marks the task finished or done."
        : "";
    return `Asked the user to allow ${key} with ${AGENT_LABEL[approval.agent]} (${place}): Tavrenly shows the request in its window and a notification. It starts once they allow it (within 10 minutes). Tell the user to look at Tavrenly; don't ask again.${cloud}`;
  },
});

export const requestChanges = defineTool({
  name: "request_changes",
  title: "Request changes",
  description:
    "Ask to send work an agent handed back to the agent again, with what the user wants changed. Once the user allows it in the Tavrenly app, the changes go on the agent's last report and its session reopens in a new terminal on the user's computer, in a new conversation that reads the report and the changes. The task goes back to in progress.",
  kind: "launch",
  input: {
    task: taskKeyField,
    changes: z
      .string()
      .max(20_000)
      .describe("What should change, in the user's words. The agent reads it as written"),
  },
  async handler(input) {
    const task = await taskByKey(input.task);
    const { key } = task;
    const session = await store.latestSession(task.id);
    if (session?.status !== "finished" && session?.status !== "done") {
      const latest = session ? `: its latest session is ${SESSION_STATUS_TEXT[session.status]}` : "";
      refuse(`${key} has no hand-back to send changes to${latest}. start_session starts a new session.`);
    }
    const changes = input.changes.trim();
    if (!changes) refuse("Write what should change.");
    const problem = await changesProblem(session, MODE === "web" ? "remote" : "here");
    if (problem) refuse(problem);
    if (MODE === "web") {
      return `Sending changes reopens the agent's session on the computer it ran on, so the user sends them themselves: with Request changes on ${key} in Tavrenly, or at ${cloudTaskLink(task)} with a two-factor code. Give the user that link and the changes to paste; don't ask again.`;
    }
    const approval = await askForChanges(session, task, changes);
    if (!approval) refuse(`${key} can't run on this computer.`);
    return `Asked the user to allow sending the changes to ${AGENT_LABEL[approval.agent]} for ${key}: Tavrenly shows the request in its window and a notification. Once they allow it (within 10 minutes), session ${session.id} reopens in a new terminal and the task is in progress again. Tell the user to look at Tavrenly; don't ask again.`;
  },
});
