import { isUuid } from "../../device/random-id.ts";
import { readJson, recordOf, recordsOf } from "../../domain/json.ts";
import { oneLine } from "../../domain/text.ts";
import type { Need, OpenConversation, Sessions } from "../driver.ts";
import { runCommand } from "../process.ts";
import { standingOf, toolAhead } from "./conversations.ts";
import { launch } from "./launch.ts";

export const sessions: Sessions = {
  launch,
  takesId: true,
  keepsFor: 30 * 24 * 3_600_000,
  appLink: {
    start: (folder, prompt) => `claude://code/new?${new URLSearchParams({ folder, q: prompt })}`,
    resume: (conversation) =>
      conversation ? `claude://resume?session=${conversation}` : "claude://code/needs-input",
  },
  namesServers: true,
  hooks: {
    nameConversation: true,
    runAside: false,
    tellOfPermissions: true,
    noteRun() {},
    readNotice({ notification_type: type, session_id }, conversation): Need | null {
      switch (type) {
        case "permission_prompt": {
          const { name, input } = toolAhead(session_id ?? conversation) ?? {};
          const question = ownQuestion(name, input);
          return question ? { kind: "input", question } : { kind: "permission" };
        }
        case "elicitation_dialog":
        case "agent_needs_input":
          return { kind: "input" };
        // It goes on by itself.
        case "quota_auto_resume_fired":
          return null;
        default:
          return { kind: "waiting" };
      }
    },
  },
  ownQuestion,
  turns: async () => new Map(),
  unheard(conversation) {
    const standing = standingOf(conversation);
    if (!standing) return null;
    const { at, tool } = standing;
    return tool
      ? { at, kind: "tool", payload: { tool_name: tool.name, tool_input: tool.input } }
      : { at, kind: "stop", payload: {} };
  },
  async isOpen(conversation, tool) {
    const open = (await programs(tool))?.filter((one) => one.conversation === conversation) ?? [];
    // Its agent would lose its access to the planner, though no terminal opens for it.
    if (open.some(({ isInBackground }) => isInBackground)) {
      return "Claude Code has this conversation in the background. Open it there with the command claude agents.";
    }
    return open.length > 0;
  },
  programs,
  locks: () => null,
  metrics: {
    "claude_code.token.usage": [
      "type",
      { input: "input", output: "output", cacheRead: "cacheRead", cacheCreation: "cacheWrite" },
    ],
    "claude_code.cost.usage": "costUsd",
    "claude_code.active_time.total": ["type", { cli: "activeSeconds" }],
  },
};

function ownQuestion(tool: unknown, input: unknown): string | null {
  if (tool !== "AskUserQuestion") return null;
  const questions = recordsOf(recordOf(input)?.questions).map(({ question }) => oneLine(question, 1000));
  return questions.filter(Boolean).join(" ") || null;
}

/** A conversation that is resumed may still be open in an earlier terminal, too. Before 2.1.145 it can't tell. */
async function programs(tool: string): Promise<OpenConversation[] | null> {
  const list = readJson(await runCommand(`${tool} agents --json`));
  if (!Array.isArray(list)) return null;
  const open = recordsOf(list).flatMap(({ pid, startedAt, sessionId, name, status, kind }) =>
    isUuid(sessionId)
      ? [
          {
            // The system gives the number of a program that has ended to another one.
            program: `${pid} ${startedAt}`,
            startedAt: Number(startedAt),
            conversation: sessionId,
            name: String(name),
            status: String(status),
            isInBackground: kind === "background",
          },
        ]
      : [],
  );
  // One that is told in a way unknown here might be any.
  if (open.length < list.length) return null;
  return open.sort((one, other) => other.startedAt - one.startedAt);
}
