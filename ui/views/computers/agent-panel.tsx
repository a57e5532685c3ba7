import { lazy, type ReactNode, Suspense } from "react";
import type { Computer } from "../../../server/app/data/computers-page.ts";
import {
  AGENT_LABEL,
  AGENTS,
  APP_LABEL,
  CLOUD_LABEL,
  canRun,
  knowsCloud,
  mcpReaches,
  noCloudText,
} from "../../../server/domain/agents.ts";
import type { Translator } from "../../../server/domain/translate.ts";
import type { Agent, AgentExtras, McpLink } from "../../../server/domain/types.ts";
import { AgentIcon, Icon, type IconName } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { Button, cx } from "../../shell/ui.tsx";
import { connectorName, loginText } from "./words.ts";

const McpServerIcon = lazy(() => import("./server-icon.tsx"));

type Tools = Computer["agents"][Agent];

type PanelProps = {
  computer: Pick<Computer, "checkedAt" | "agents">;
  /** An action of the page runs. */
  pending: boolean;
  /** Agents are connected to the account. */
  cloud: boolean;
  /** Only a computer itself connects its agents. */
  connect?: (agent: Agent) => void;
};

/** What the computer has of each agent. */
export function AgentPanel({ computer, pending, cloud, connect }: PanelProps) {
  const t = useTranslation();
  if (!computer.checkedAt) {
    return (
      <p className="px-4 py-3 text-mut">
        {connect
          ? t("Looking for Claude Code and Codex…")
          : t("It hasn't looked for Claude Code and Codex yet.")}
      </p>
    );
  }
  return (
    <div className="grid @xl/computers:grid-cols-2 @xl/computers:divide-x divide-line @max-xl/computers:divide-y">
      {AGENTS.map((agent) => (
        <AgentColumn
          key={agent}
          agent={agent}
          tools={computer.agents[agent]}
          pending={pending}
          cloud={cloud}
          connect={connect && (() => connect(agent))}
        />
      ))}
    </div>
  );
}

type ColumnProps = { agent: Agent; tools: Tools; pending: boolean; cloud: boolean; connect?: () => void };

function AgentColumn({ agent, tools, pending, cloud, connect }: ColumnProps) {
  const t = useTranslation();
  const { cli, app, login, mcp, extras } = tools;
  const signedIn = loginText(login, t);
  return (
    <section aria-label={AGENT_LABEL[agent]} className="grid min-w-0 content-start gap-3 px-4 py-3.5">
      <div className="flex items-center gap-2">
        <AgentIcon agent={agent} />
        <h4 className="flex-1 font-medium text-fg">{AGENT_LABEL[agent]}</h4>
        {signedIn && (
          <span
            className={cx("text-control", login.state === "in" ? "text-mut" : "text-dim")}
            title={t("Its CLI: {0}", [login.state === "in" ? t("signed in") : t("signed out")])}
          >
            {signedIn}
          </span>
        )}
      </div>
      {!cli && !app ? (
        <p className="text-mut">{t("Not installed")}</p>
      ) : (
        <>
          <div className="flex flex-wrap items-center gap-1.5">
            {chipsOf(agent, tools, t).map((chip) => (
              <Chip key={chip.icon} {...chip} />
            ))}
            {connect && mcp !== "connected" && (
              <Button
                size="sm"
                disabled={pending}
                title={t((cloud ? CONNECTS_TO_CLOUD : CONNECTS)[agent])}
                onClick={connect}
              >
                {t("Connect")}
              </Button>
            )}
          </div>
          {extras && <Extras agent={agent} extras={extras} />}
        </>
      )}
    </section>
  );
}

const CONNECTS: Record<Agent, string> = {
  claude:
    "Adds Tavrenly's MCP server to Claude Code for all projects, with your token, so the Claude app's sessions can report back",
  codex:
    "Adds Tavrenly's MCP server to ~/.codex/config.toml (kept as config.toml.tavrenly-backup), so the Codex app's sessions can report back",
};

const CONNECTS_TO_CLOUD: Record<Agent, string> = {
  claude:
    "Sets Claude Code up to use Tavrenly Cloud for all projects, and opens a terminal where it signs in with your account, so the Claude app's sessions can report to it",
  codex:
    "Sets Codex up to use Tavrenly Cloud in ~/.codex/config.toml (kept as config.toml.tavrenly-backup), and opens a terminal where it signs in with your account, so the Codex app's sessions can report to it",
};

type ChipProps = { icon: IconName; text: string; on: boolean; title: string };

function Chip({ icon, text, on, title }: ChipProps) {
  return (
    <span
      title={title}
      className={cx(
        "inline-flex h-small items-center gap-1.5 rounded-control border border-line2 px-2 text-control",
        on ? "text-fg2" : "border-dashed text-dim",
      )}
    >
      <Icon name={icon} size={13} />
      {text}
    </span>
  );
}

const MCP: Record<McpLink, { state?: string; title: string }> = {
  connected: {
    title: "Sessions in the agent's desktop app, and those you start yourself, report back to Tavrenly.",
  },
  old: {
    state: "Old name",
    title: "Set up under Tavrenly's old MCP name, ombrisk: it works, and Connect sets it up as tavrenly.",
  },
  cloud: {
    state: /* not translated */ "Tavrenly Cloud",
    title:
      "Sessions in the agent's desktop app, and those you start yourself, report to Tavrenly Cloud's MCP server, signed in with your account.",
  },
  elsewhere: {
    state: "Reports elsewhere",
    title:
      "Set up for another Tavrenly (a different address or token), so its desktop app's sessions report there.",
  },
  missing: {
    state: "Not connected",
    title:
      "Sessions in the agent's desktop app can't report back until it's connected, in the Tavrenly desktop app on that computer.",
  },
};

function chipsOf(agent: Agent, tools: Tools, t: Translator): ChipProps[] {
  const { cli, app, login, mcp } = tools;
  const appName = t(APP_LABEL[agent]);
  const cloudName = t(CLOUD_LABEL[agent]);
  const signedOut = login.state === "out";
  const { state, title } = MCP[mcp];
  const toCloud = () => {
    if (!cli) return t("{0} sessions start from the {1} CLI", [cloudName, AGENT_LABEL[agent]]);
    if (!knowsCloud(tools)) return t.generated(noCloudText(agent));
    if (signedOut) return t("Sign the CLI in to send sessions to {0}", [cloudName]);
    return t("Sessions can go to {0}", [cloudName]);
  };
  return [
    { icon: "terminal", text: "CLI", on: Boolean(cli), title: cli ? `CLI ${cli.version}` : t("No CLI") },
    {
      icon: "appWindow",
      text: t("App"),
      on: Boolean(app),
      title: app ? [appName, app.version].filter(Boolean).join(" ") : t("No {0}", [appName]),
    },
    {
      icon: "cloud",
      text: t("Cloud"),
      on: canRun(tools, "cloud") && !signedOut,
      title: toCloud(),
    },
    {
      icon: "plug",
      text: state ? /* not translated */ `Tavrenly: ${t(state).toLowerCase()}` : "Tavrenly",
      on: mcpReaches(mcp),
      title: t(title),
    },
  ];
}

const CONNECTORS: Record<Agent, string> = { claude: "Claude.ai connectors", codex: "Connectors" };

function Extras({ agent, extras }: { agent: Agent; extras: AgentExtras }) {
  const t = useTranslation();
  const { mcp, account = [], plugins, skills, hooks } = extras;
  const counts = [
    plugins.length > 0 && { text: t.count(plugins.length, "plugin"), title: plugins.join(", ") },
    skills > 0 && { text: t.count(skills, "skill") },
    hooks.length > 0 && { text: t.count(hooks.length, "hook"), title: t("On {0}", [hooks.join(", ")]) },
  ].filter((count) => count !== false);
  return (
    <>
      <Names
        label={t("MCP servers")}
        title={t(
          "Read from its own settings on that computer. A project's folder can add more: see Settings → Projects.",
        )}
        names={mcp}
      />
      {account.length > 0 && (
        <Names
          label={t(CONNECTORS[agent])}
          title={t(
            "From the account its CLI is signed in to, as the last session Tavrenly started there said.",
          )}
          names={account}
        />
      )}
      {counts.length > 0 && (
        <p className="text-control text-mut">
          {counts.map(({ text, title }, index) => (
            <span key={text} title={title}>
              {index > 0 && " · "}
              {text}
            </span>
          ))}
        </p>
      )}
    </>
  );
}

function Names({ label, title, names }: { label: string; title: string; names: string[] }): ReactNode {
  const t = useTranslation();
  return (
    <div className="grid gap-1 text-control">
      <p className="text-mut" title={title}>
        {label} {names.length > 0 && <span className="text-mut2">{names.length}</span>}
      </p>
      <ul className="grid gap-0.5">
        {names.length === 0 && <li className="text-mut2">{t("None")}</li>}
        {names.map((name) => (
          <li key={name} className="flex min-w-0 items-center gap-2 text-fg2">
            <span className="size-3.5 flex-none text-mut">
              <Suspense>
                <McpServerIcon name={name} />
              </Suspense>
            </span>
            <span className="truncate">{connectorName(name)}</span>
          </li>
        ))}
      </ul>
    </div>
  );
}
