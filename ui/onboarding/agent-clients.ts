import { AGENT_LABEL, AGENTS, MCP_NAME, signInCommands } from "../../server/domain/agents.ts";
import type { Agent } from "../../server/domain/types.ts";

type Client = {
  name: string;
  instruction: string;
  /** To run in a terminal. Without any, and with nothing to install, the endpoint's address is copied. */
  commands?: string[];
  /** Its own page for connections. */
  open?: { label: string; href: string };
  /** Has the system hand the endpoint to the editor. */
  install?: { label: string; href: string };
  /** With a place for what happens in the browser. */
  closing: string;
};

const CLOSING: Record<Agent, string> = {
  claude: "After the second one, {0} The Claude app's Code sessions use it too.",
  codex: "After the second one, {0} The Codex app uses it too.",
};

/** How each common MCP client is connected to the endpoint. */
export function clientsFor(url: string): Client[] {
  const cursor = new URLSearchParams({ name: MCP_NAME, config: btoa(JSON.stringify({ url })) });
  const vscode = encodeURIComponent(JSON.stringify({ name: MCP_NAME, type: "http", url }));
  return [
    ...AGENTS.map((agent) => ({
      name: AGENT_LABEL[agent],
      instruction: "Run these in a terminal:",
      commands: signInCommands(agent, url),
      closing: CLOSING[agent],
    })),
    {
      name: "Cursor",
      instruction: "Add Tavrenly to Cursor with one click:",
      install: {
        label: "Add to Cursor",
        href: `cursor://anysphere.cursor-deeplink/mcp/install?${cursor}`,
      },
      closing: "Select Install in Cursor. When it asks you to sign in, {0}",
    },
    {
      name: "VS Code",
      instruction: "Add Tavrenly to VS Code with one click:",
      install: { label: "Add to VS Code", href: `vscode:mcp/install?${vscode}` },
      closing: "Select Install in VS Code. When it asks you to sign in, {0}",
    },
    {
      name: "Claude",
      instruction:
        "In Claude, open Customize → Connectors, select + and then Add custom connector, and paste this address:",
      open: { label: "Open Claude connectors", href: "https://claude.ai/settings/connectors" },
      closing:
        "Name it Tavrenly, select Add, then Connect. {0} On a team, an owner may need to add the connector first.",
    },
    {
      name: "ChatGPT",
      instruction:
        "In ChatGPT, turn on Developer mode in Settings → Security and login. Open Plugins, select +, name it Tavrenly and add this address with OAuth:",
      open: { label: "Open ChatGPT plugins", href: "https://chatgpt.com/plugins" },
      closing:
        "{0} Add Tavrenly from the tools menu in a new chat. Developer mode depends on your account and workspace settings.",
    },
    {
      name: "Other",
      instruction:
        "In any MCP client that signs in with OAuth, add this address as a streamable HTTP server:",
      closing: "It finds Tavrenly's sign-in and registers by itself. {0}",
    },
  ];
}
