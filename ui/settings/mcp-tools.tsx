import type { McpSettingsData } from "../../server/app/data/mcp-settings.ts";
import { useTranslation } from "../shell/language.tsx";
import { sentence } from "../shell/sentence.tsx";
import { SettingsSection } from "./blocks.tsx";

/** By what they are about: everything that the MCP server offers. */
export const TOOL_GROUPS = [
  { label: "Overview", tools: ["get_overview", "get_settings", "update_settings"] },
  { label: "Preferences", tools: ["get_preferences", "update_preferences"] },
  { label: "Areas", tools: ["list_areas", "create_area", "update_area", "delete_area"] },
  {
    label: "Projects",
    tools: [
      "list_projects",
      "get_project",
      "create_project",
      "update_project",
      "delete_project",
      "reorder_tasks",
    ],
  },
  {
    label: "Tasks",
    tools: [
      "list_tasks",
      "get_task",
      "create_task",
      "create_tasks",
      "update_task",
      "bulk_update_tasks",
      "connect_tasks",
      "disconnect_tasks",
      "delete_task",
    ],
  },
  {
    label: "Calendar",
    tools: ["list_events", "create_event", "update_event", "delete_event", "get_agenda", "reschedule_day"],
  },
  { label: "Computers", tools: ["list_computers", "set_folder"] },
  { label: "Task notes", tools: ["list_task_note_displays", "show_task_note"] },
  {
    label: "Sessions",
    tools: [
      "list_sessions",
      "start_session",
      "close_session",
      "request_changes",
      "get_next_task",
      "start_task",
      "attach_image",
      "report_progress",
      "ask_user",
      "finish_task",
    ],
  },
];

const INSTALL_SKILLS = "npm run skills";

/** All that agents can do with the plan, and what waits for the user. */
export function McpTools({ cloud, hasAccount }: Pick<McpSettingsData, "cloud" | "hasAccount">) {
  const t = useTranslation();
  let waits = t(
    "Starting a session or sending one back with changes over MCP, and a folder an agent asks for, wait for you to allow them here.",
  );
  if (hasAccount) {
    waits = t(
      "Your own agents can use every tool. A session they ask for goes to one of your computers, which starts it, asks you or refuses, as its own settings say. If it takes requests only with your two-factor code, you start the session there yourself. Sending a session back with changes, and folders they ask for, also wait for you on that computer.",
    );
  }
  // Only a hosted planner has links to give.
  if (cloud) {
    waits = t(
      "Your own agents can use every tool. A session they ask for goes to one of your computers, which starts it, asks you or refuses, as its own settings say; one that takes requests only with your two-factor code, and sending a session back with changes, give you a link instead. Folders they ask for wait for you on that computer.",
    );
  }
  return (
    <SettingsSection
      title={t("Tools agents can use")}
      note={
        <>
          {t(
            "Sessions started from Tavrenly may read, add and update tasks, and report on their own task; nothing else, whatever they're asked.",
          )}{" "}
          {waits}{" "}
          {sentence(
            t("Run {0} to install the Tavrenly skills for Claude Code and Codex.", ["\n"]),
            <code className="key">{INSTALL_SKILLS}</code>,
          )}
        </>
      }
    >
      {TOOL_GROUPS.map(({ label, tools }) => (
        <div key={label} className="flex gap-4 px-4 py-2.5">
          <span className="w-18 flex-none text-control text-mut">{t(label)}</span>
          <code className="key whitespace-normal leading-5">{tools.join(", ")}</code>
        </div>
      ))}
    </SettingsSection>
  );
}
