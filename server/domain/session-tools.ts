import { MCP_NAME } from "./agents.ts";

/** The tools that need this computer: the hosted service doesn't have them. */
export const DESKTOP_ONLY_TOOLS: readonly string[] = ["attach_image", "ask_user"];

/** The tools of our MCP server that an agent started from here may use, in the order they are offered. */
export const SESSION_TOOLS = [
  "get_overview",
  "list_areas",
  "list_projects",
  "get_project",
  "list_tasks",
  "get_task",
  "list_events",
  "get_agenda",
  "list_sessions",
  "list_computers",
  "list_task_note_displays",
  "show_task_note",
  "get_settings",
  "get_preferences",
  "get_next_task",
  "start_task",
  "attach_image",
  "report_progress",
  "ask_user",
  "finish_task",
  "create_task",
  "update_task",
] as const;

/** What agents call them. */
export const SESSION_TOOL_NAMES: readonly string[] = SESSION_TOOLS.map((tool) => `mcp__${MCP_NAME}__${tool}`);
