"use client";

import { useState } from "react";
import type { McpSettingsData } from "../../server/app/data/mcp-settings.ts";
import { AGENTS } from "../../server/domain/agents.ts";
import type { ConnectedAgent } from "../../server/domain/types.ts";
import { WEBSITE } from "../../server/domain/website.ts";
import { actions } from "../actions.ts";
import { useAction } from "../shell/action.ts";
import { userAgrees } from "../shell/agreement.ts";
import { CopyButton } from "../shell/copy-button.tsx";
import { useTranslation } from "../shell/language.tsx";
import { sentence } from "../shell/sentence.tsx";
import { Button } from "../shell/ui.tsx";
import { SettingsRow, SettingsSection } from "./blocks.tsx";
import { AgentSetup, HIDDEN } from "./mcp-agent.tsx";
import { McpTools } from "./mcp-tools.tsx";

/** How agents reach the plan: with the account where there is one, else with this computer's token. */
export function McpSettings({ mcp }: { mcp: McpSettingsData }) {
  const t = useTranslation();
  const { url, cloud, hasAccount, local, agents } = mcp;
  const action = useAction();
  const [shown, setShown] = useState(false);
  const token = local && { token: local.token, shown, onShow: setShown, action };
  return (
    <>
      <SettingsSection
        note={
          cloud
            ? t(
                "Claude Code, Codex and other agents use Tavrenly Cloud's MCP server to read and plan your tasks and to report on their work. Each one signs in with your account, and you allow it once in the browser. Sessions Tavrenly starts in a terminal use their computer's own server, with a token that works only for their task.",
              )
            : t(
                "Claude Code and Codex use this to read your tasks and to tell Tavrenly when a session picks up a task and when it's finished. Sessions Tavrenly starts in a terminal get their own token, which works only for their task and only while they run.",
              )
        }
      >
        <AddressRow url={url} />
        {token && !cloud && <TokenRow label={t("Your token")} {...token} />}
      </SettingsSection>

      <SettingsSection
        title={t("Connect your agents")}
        note={
          cloud
            ? sentence(
                t(
                  "For Claude Code and Codex you start yourself, and for sessions in their desktop apps. Each signs in with your account in the browser; no token goes into their settings. {0}.",
                  ["\n"],
                ),
                <a
                  className="link"
                  href={`${WEBSITE}/docs/mcp/connect-cloud`}
                  target="_blank"
                  rel="noreferrer"
                >
                  {t("How to connect other agents")}
                </a>,
              )
            : t(
                "For Claude Code and Codex you start yourself, and for sessions in their desktop apps. Anyone with your token can use Tavrenly from this computer, so keep it out of shared files.",
              )
        }
      >
        {AGENTS.map((agent) => (
          <AgentSetup key={agent} {...{ agent, mcp, shown, action }} />
        ))}
        {cloud && (
          <div className="grid gap-2 px-4 py-3">
            <span className="font-medium text-fg">{t("Other agents")}</span>
            <p className="text-pretty text-control text-mut">
              {t(
                "Any MCP client that can sign in with OAuth, like a custom connector in Claude or ChatGPT: add the address above, then allow it when it asks.",
              )}
            </p>
          </div>
        )}
      </SettingsSection>

      {agents && (
        <SettingsSection
          title={t("Connected agents")}
          note={t(
            "Agents you allowed to use Tavrenly Cloud. Disconnecting one ends its sign-in at once; to use Tavrenly again it signs in and you allow it again.",
          )}
        >
          {agents.map((agent) => (
            <AgentRow key={agent.id} agent={agent} action={action} />
          ))}
          {agents.length === 0 && (
            <p className="px-4 py-3 text-mut">
              {t("No agents yet. Connect one above; it shows here once you allow it.")}
            </p>
          )}
        </SettingsSection>
      )}

      {cloud && token && (
        <SettingsSection
          title={t("This computer's MCP server")}
          note={t(
            "For an agent on this computer that can't sign in with OAuth: it reaches your account through this Tavrenly, with this token. Anyone with the token can use Tavrenly from this computer, so keep it out of shared files.",
          )}
        >
          <AddressRow url={local.url} />
          <TokenRow label={t("Token")} {...token} />
        </SettingsSection>
      )}
      <McpTools cloud={cloud} hasAccount={hasAccount} />
    </>
  );
}

type Action = ReturnType<typeof useAction>;

function AddressRow({ url }: { url: string }) {
  const t = useTranslation();
  return (
    <SettingsRow label={t("Address")}>
      <code className="key min-w-0 flex-1 truncate text-fg2">{url}</code>
      <CopyButton text={url} name={t("Address")} />
    </SettingsRow>
  );
}

/** Enough of the token to tell it from another one. */
export const masked = (token: string) => token.slice(0, 5) + HIDDEN + token.slice(-4);

type TokenProps = {
  label: string;
  token: string;
  shown: boolean;
  onShow: (shown: boolean) => void;
  action: Action;
};

function TokenRow({ label, token, shown, onShow, action: { pending, run } }: TokenProps) {
  const t = useTranslation();

  async function renew() {
    const question =
      "Make a new token? Agents set up with the old one lose access until you connect them again.";
    if (await userAgrees(t(question))) run(() => actions.rotateMcpTokenAction());
  }

  return (
    <SettingsRow label={label}>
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

/** An agent that the account let in. */
function AgentRow({ agent, action }: { agent: ConnectedAgent; action: Action }) {
  const t = useTranslation();
  const { id, name, claimedAt } = agent;
  const question = () => t("Disconnect {0}? It loses access to Tavrenly at once.", [name || t("this agent")]);
  return (
    <SettingsRow label={name || t("Unnamed agent")}>
      {/* A hosted server may stand in another time zone than who looks. */}
      <span className="min-w-0 flex-1" suppressHydrationWarning>
        {claimedAt
          ? t("Signed in {0}", [t.date(claimedAt, "d MMM yyyy")])
          : t("Allowed, waiting for it to sign in")}
      </span>
      <Button
        size="sm"
        disabled={action.pending}
        onClick={async () =>
          (await userAgrees(question())) && action.run(() => actions.disconnectAgentAction(id))
        }
      >
        {t("Disconnect")}
      </Button>
    </SettingsRow>
  );
}
