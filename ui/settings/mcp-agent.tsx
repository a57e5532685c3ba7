import type { McpSettingsData } from "../../server/app/data/mcp-settings.ts";
import { AGENT_LABEL, MCP_NAME, signInCommands } from "../../server/domain/agents.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type { Agent, McpLink } from "../../server/domain/types.ts";
import type { useAction } from "../shell/action.ts";
import { CopyButton } from "../shell/copy-button.tsx";
import { AgentIcon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Button } from "../shell/ui.tsx";
import { askToConnect } from "../views/computers/connect.ts";

export const HIDDEN = "•".repeat(16);

const LINKS: Record<McpLink, string> = {
  connected: "Uses this computer's Tavrenly",
  old: "Uses this computer's Tavrenly (old name)",
  cloud: "Uses Tavrenly Cloud",
  elsewhere: "Set up for another Tavrenly",
  missing: "Not connected",
};

type SetupProps = {
  agent: Agent;
  mcp: McpSettingsData;
  /** The token is readable on the page. */
  shown: boolean;
  action: ReturnType<typeof useAction>;
};

/** How one agent is connected. */
export function AgentSetup({ agent, mcp, shown, action: { pending, run } }: SetupProps) {
  const t = useTranslation();
  const { url, cloud, links } = mcp;
  const token = mcp.local?.token ?? "";
  const text = setupText(agent, mcp, token);
  const isCommand = cloud || SETUP[agent].isCommand;
  return (
    <div className="grid grid-cols-1 gap-2 px-4 py-3">
      <div className="flex flex-wrap items-center gap-2">
        <AgentIcon agent={agent} />
        <span className="font-medium text-fg">{AGENT_LABEL[agent]}</span>
        <span className="min-w-0 flex-auto text-control text-mut">{links && t(LINKS[links[agent]])}</span>
        <span className="flex gap-2">
          {links && (
            <Button size="sm" disabled={pending} onClick={() => askToConnect(agent, { url, cloud }, run, t)}>
              {t("Connect")}
            </Button>
          )}
          <CopyButton
            text={text}
            name={isCommand ? t("Commands") : t("Config")}
            label={cloud ? t("Copy commands") : isCommand ? t("Copy command") : t("Copy config")}
          />
        </span>
      </div>
      {(cloud || !isCommand) && (
        <pre className="code my-0 wrap-anywhere">{cloud || shown ? text : setupText(agent, mcp, HIDDEN)}</pre>
      )}
      <p className="text-pretty text-control text-mut">{hintFor(agent, mcp, t)}</p>
    </div>
  );
}

/** How each agent is set up by hand with this computer's token, and what else uses what was set up. */
const SETUP: Record<
  Agent,
  { isCommand: boolean; text: (url: string, token: string) => string; hint: string; alsoFor: string }
> = {
  claude: {
    isCommand: true,
    text: (url, token) =>
      `claude mcp add --transport http --scope user ${MCP_NAME} ${url} --header "Authorization: Bearer ${token}"`,
    hint: "Connect adds Tavrenly to Claude Code for all your projects, with your token, without showing it. The Claude app's Code sessions use it too.",
    alsoFor: "The Claude app's Code sessions use it too.",
  },
  codex: {
    isCommand: false,
    text: (url, token) => `# ~/.codex/config.toml
[mcp_servers.${MCP_NAME}]
url = "${url}"
http_headers = { Authorization = "Bearer ${token}" }`,
    hint: "The Codex CLI and the Codex app share this file. Sessions started from Tavrenly don't need it: they get their own token.",
    alsoFor: "The Codex CLI and the Codex app share it.",
  },
};

function setupText(agent: Agent, { url, cloud }: McpSettingsData, token: string): string {
  return cloud ? signInCommands(agent, url).join("\n") : SETUP[agent].text(url, token);
}

function hintFor(agent: Agent, { cloud, local }: McpSettingsData, t: Translator): string {
  const { hint, alsoFor } = SETUP[agent];
  if (!cloud) return t(hint);
  return local
    ? t(
        "Connect sets it up for all your projects and opens a terminal where it signs in: allow it in the browser page that opens. {0}",
        [t(alsoFor)],
      )
    : t("Run these in a terminal on your computer. The second opens a browser page where you allow it. {0}", [
        t(alsoFor),
      ]);
}
