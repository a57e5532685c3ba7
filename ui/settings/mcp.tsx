"use client";

import { type ReactNode, useState } from "react";
import { AGENT_LABEL, MCP_NAME } from "../../server/domain/agents.ts";
import type { Agent, McpLink } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction } from "../shell/action.ts";
import { AgentIcon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Button } from "../shell/ui.tsx";
import { askToConnect } from "../views/computers/connect.ts";
import { copyText, SettingsRow, SettingsSection } from "./blocks.tsx";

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

/** This computer's MCP server: its address, and the token that opens the whole plan. */
type Mcp = { url: string; token: string };

const INSTALL_SKILLS = "npm run skills";

const HIDDEN = "•".repeat(16);

/** Enough of the token to tell it from another one. */
export const masked = (token: string) => token.slice(0, 5) + HIDDEN + token.slice(-4);

const claudeCommand = ({ url, token }: Mcp) =>
  `claude mcp add --transport http --scope user ${MCP_NAME} ${url} --header "Authorization: Bearer ${token}"`;

const codexConfig = ({ url, token }: Mcp) => `# ~/.codex/config.toml
[mcp_servers.${MCP_NAME}]
url = "${url}"
http_headers = { Authorization = "Bearer ${token}" }`;

type SettingsProps = {
  mcp: Mcp;
  /** What each agent's own configuration holds. */
  links: Record<Agent, McpLink>;
};

export function McpSettings({ mcp, links }: SettingsProps) {
  const t = useTranslation();
  const { pending, run } = useAction();
  const installing = t("Run {0} to install the Tavrenly skills for Claude Code and Codex.", ["\n"]);
  const [beforeCommand, afterCommand] = installing.split("\n");
  const setup = (agent: Agent) => ({
    agent,
    link: links[agent],
    connect: (
      <Button size="sm" disabled={pending} onClick={() => askToConnect(agent, mcp.url, run, t)}>
        {t("Connect")}
      </Button>
    ),
  });
  const [shown, setShown] = useState(false);
  return (
    <>
      <SettingsSection
        note={t(
          "Claude Code and Codex use this to read your tasks and to tell Tavrenly when a session picks up a task and when it's finished. Sessions Tavrenly starts in a terminal get their own token, which works only for their task and only while they run.",
        )}
      >
        <SettingsRow label={t("Address")}>
          <code className="key min-w-0 flex-1 truncate text-fg2">{mcp.url}</code>
          <CopyButton text={mcp.url} name={t("Address")} />
        </SettingsRow>
        <TokenRow token={mcp.token} shown={shown} onShow={setShown} />
      </SettingsSection>

      <SettingsSection
        title={t("Connect your agents")}
        note={t(
          "For Claude Code and Codex you start yourself, and for sessions in their desktop apps. Anyone with your token can use Tavrenly from this computer, so keep it out of shared files.",
        )}
      >
        <AgentSetup
          {...setup("claude")}
          hint={t(
            "Connect adds Tavrenly to Claude Code for all your projects, with your token, without showing it. The Claude app's Code sessions use it too.",
          )}
          copy={<CopyButton text={claudeCommand(mcp)} name={t("Commands")} label={t("Copy command")} />}
        />
        <AgentSetup
          {...setup("codex")}
          text={shown ? codexConfig(mcp) : codexConfig({ ...mcp, token: HIDDEN })}
          hint={t(
            "The Codex CLI and the Codex app share this file. Sessions started from Tavrenly don't need it: they get their own token.",
          )}
          copy={<CopyButton text={codexConfig(mcp)} name={t("Config")} label={t("Copy config")} />}
        />
      </SettingsSection>

      <SettingsSection
        title={t("Tools agents can use")}
        note={
          <>
            {t(
              "Sessions started from Tavrenly may read, add and update tasks, and report on their own task; nothing else, whatever they're asked.",
            )}{" "}
            {t(
              "Starting a session or sending one back with changes over MCP, and a folder an agent asks for, wait for you to allow them here.",
            )}{" "}
            {beforeCommand}
            <code className="key">{INSTALL_SKILLS}</code>
            {afterCommand}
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
    </>
  );
}

function CopyButton({ text, name, label }: { text: string; name: string; label?: string }) {
  const t = useTranslation();
  return (
    <Button size="sm" onClick={() => copyText(text, name, t)}>
      {label ?? t("Copy")}
    </Button>
  );
}

type TokenProps = { token: string; shown: boolean; onShow: (shown: boolean) => void };

function TokenRow({ token, shown, onShow }: TokenProps) {
  const t = useTranslation();
  const { pending, run } = useAction();

  function renew() {
    const question =
      "Make a new token? Agents set up with the old one lose access until you connect them again.";
    if (confirm(t(question))) run(() => actions.rotateMcpTokenAction());
  }

  return (
    <SettingsRow label={t("Your token")}>
      <code className="key min-w-44 flex-1 whitespace-normal break-all text-fg2">
        {shown ? token : masked(token)}
      </code>
      <Button size="sm" onClick={() => onShow(!shown)}>
        {shown ? t("Hide") : t("Show")}
      </Button>
      <CopyButton text={token} name={t("Token")} />
      <Button size="sm" disabled={pending} onClick={renew}>
        {t("New token")}
      </Button>
    </SettingsRow>
  );
}

const LINKS: Record<McpLink, string> = {
  connected: "Uses this computer's Tavrenly",
  old: "Uses this computer's Tavrenly (old name)",
  cloud: "Uses Tavrenly Cloud",
  elsewhere: "Set up for another Tavrenly",
  missing: "Not connected",
};

type SetupProps = {
  agent: Agent;
  link: McpLink;
  text?: string;
  hint: string;
  connect: ReactNode;
  copy: ReactNode;
};

/** How one agent is connected. */
function AgentSetup({ agent, link, text, hint, connect, copy }: SetupProps) {
  const t = useTranslation();
  return (
    <div className="grid grid-cols-1 gap-2 px-4 py-3">
      <div className="flex flex-wrap items-center gap-2">
        <AgentIcon agent={agent} className={agent === "claude" ? "text-claude" : "text-codex"} />
        <span className="font-medium text-fg">{AGENT_LABEL[agent]}</span>
        <span className="min-w-0 flex-auto text-control text-mut">{t(LINKS[link])}</span>
        <span className="flex gap-2">
          {connect}
          {copy}
        </span>
      </div>
      {text && <pre className="code my-0 wrap-anywhere">{text}</pre>}
      <p className="text-pretty text-control text-mut">{hint}</p>
    </div>
  );
}
