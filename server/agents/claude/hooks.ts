import { deviceConfig } from "../../device/config.ts";
import { MCP_NAME } from "../../domain/agents.ts";
import { recordOf, recordsOf } from "../../domain/json.ts";
import { oneLine } from "../../domain/text.ts";
import { type Heard, type HookKind, type Need, type Tool, toolOf } from "../heard.ts";
import { sessionIssue } from "../issues.ts";
import { isAtLeast, type Launch } from "../launch-material.ts";
import type { Entry } from "../transcripts.ts";
import { toolAhead } from "./conversations.ts";

export const inOrder = true;

export const metrics = {
  "claude_code.token.usage type=input": "input",
  "claude_code.token.usage type=output": "output",
  "claude_code.token.usage type=cacheRead": "cacheRead",
  "claude_code.token.usage type=cacheCreation": "cacheWrite",
  "claude_code.cost.usage": "costUsd",
  "claude_code.active_time.total type=cli": "activeSeconds",
} as const;

const NOTIFICATIONS =
  "permission_prompt|idle_prompt|elicitation_dialog|agent_needs_input|quota_auto_resume_fired";

export function hooksFor({ hooks, token, version }: Launch, conversation: string) {
  const overHttp = isAtLeast([2, 1, 84], version) ?? true;
  const authorization = /* not translated */ `Bearer ${token}`;
  const hook = (route: string, withBody: boolean, timeout = 10, matcher?: string) => {
    const url = `${hooks}/${route}${route.includes("?") ? "&" : "?"}cli=${conversation}`;
    const body = withBody ? '-H "Content-Type: application/json" --data-binary @- ' : "";
    const entry = overHttp
      ? { type: "http", url, headers: { Authorization: authorization }, timeout }
      : {
          type: "command",
          timeout: 10,
          command: `curl -s -m 5 -o NUL -X POST -H "Authorization: ${authorization}" ${body}"${url}"`,
        };
    return [{ ...(matcher && { matcher }), hooks: [entry] }];
  };
  // While it plans it asks for the planner's own tools too, whatever its command line allows.
  const asked = deviceConfig().remoteAnswers ? undefined : `mcp__${MCP_NAME}__.*`;
  return {
    // It says whether the terminal goes on with another conversation.
    SessionEnd: hook("ended", true),
    Stop: hook("signal?kind=stop", true),
    StopFailure: hook("signal?kind=failure", true),
    Notification: hook("signal?kind=notify", true, 10, NOTIFICATIONS),
    UserPromptSubmit: hook("signal?kind=prompt", false),
    PostToolUse: hook("signal?kind=tool", false),
    // Only over HTTP can an answer come back.
    ...(overHttp && { PermissionRequest: hook("permission", true, 660, asked) }),
  };
}

export function hear(kind: HookKind, payload: Entry, before: string | null): Heard {
  const conversation = payload.session_id;
  const tool = toolOf(payload.tool_name, payload.tool_input);
  switch (kind) {
    case "tool":
      return { conversation, tool };
    case "permission":
      // Of others a notification tells.
      return { conversation, tool, need: ownQuestion(tool) };
    case "notify":
      return { conversation, ...noticeOf(payload.notification_type, conversation ?? before) };
    case "failure": {
      const message = payload.message ?? payload.error_details ?? payload.last_assistant_message;
      return { conversation, issue: sessionIssue(payload.error_type ?? payload.error, message) };
    }
    case "stop": {
      const agents = recordsOf(payload.background_tasks).filter(({ type }) => type === "subagent");
      return { conversation, goesOn: agents.some(({ status }) => status === "running") };
    }
    case "ended":
      return { conversation, goesOn: payload.reason === "clear" || payload.reason === "resume" };
    default:
      return { conversation };
  }
}

function noticeOf(type: unknown, conversation: unknown): { need: Need } | { goesOn: true } {
  if (type === "permission_prompt") return { need: ownQuestion(toolAhead(conversation)) ?? "permission" };
  if (type === "elicitation_dialog" || type === "agent_needs_input") return { need: "input" };
  return type === "quota_auto_resume_fired" ? { goesOn: true } : { need: "waiting" };
}

/** What it asks its user by a tool of its own. */
function ownQuestion(tool: Tool | null): Need | undefined {
  if (tool?.name !== "AskUserQuestion") return undefined;
  const questions = recordsOf(recordOf(tool.input)?.questions).map(({ question }) => oneLine(question, 1000));
  const question = questions.filter(Boolean).join(" ");
  return question ? { question } : undefined;
}
