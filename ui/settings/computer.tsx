"use client";

import { AGENT_LABEL, AGENTS, APP_LABEL } from "../../server/domain/agents.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type { Agent, AgentTools, RemoteStart } from "../../server/domain/types.ts";
import { useDeviceSetting } from "../sessions/device-setting.ts";
import { fromElsewhereText, remoteStartOptions } from "../sessions/remote-start.ts";
import { AgentIcon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Segmented, Switch } from "../shell/ui.tsx";
import { OpenComputersLink, SettingsNote, SettingsRow, SettingsSection } from "./blocks.tsx";
import { DeviceText } from "./device-fields.tsx";

type Programs = Pick<AgentTools, "cli" | "app">;

/** What it does with sessions that are asked for from elsewhere. */
type Elsewhere = { remoteStart: RemoteStart; remoteCode: boolean };

type ComputerProps = {
  name: string;
  /** Null without an account, where nobody can ask. */
  elsewhere: Elsewhere | null;
  /** Whether this computer's files are protected by a key from the system. */
  encrypted: boolean;
  /** The agents' programs here; null before the first look. */
  found: Record<Agent, Programs> | null;
};

/** What this computer is called, and which agents it has. */
export function ComputerSettings({ name, elsewhere, encrypted, found }: ComputerProps) {
  const t = useTranslation();
  return (
    <>
      <SettingsSection
        note={
          encrypted
            ? t(
                "What runs here is decided here. Agent commands, project and task folders and access tokens stay on this computer, encrypted with a key from the operating system's keychain.",
              )
            : t(
                "What runs here is decided here. Agent commands, project and task folders and access tokens stay on this computer. This development server keeps them unencrypted in data/.",
              )
        }
      >
        <SettingsRow label={t("Name")}>
          <DeviceText name="name" label={t("This computer's name")} stored={name} maxLength={80} />
        </SettingsRow>
        {elsewhere && <FromElsewhere {...elsewhere} />}
      </SettingsSection>

      <SettingsSection
        title={t("Agents found here")}
        action={<OpenComputersLink />}
        note={t(
          "What Tavrenly found here; it looks when it starts and every half hour. The Computers page has more: cloud and sign-in for each agent, and this computer's sessions.",
        )}
      >
        {AGENTS.map((agent) => (
          <SettingsRow key={agent} label={t(AGENT_LABEL[agent])}>
            <AgentIcon agent={agent} />
            <span>{found ? programsOf(agent, found[agent], t) : t("Looking…")}</span>
          </SettingsRow>
        ))}
      </SettingsSection>
    </>
  );
}

function FromElsewhere({ remoteStart, remoteCode }: Elsewhere) {
  const t = useTranslation();
  const [mode, setMode] = useDeviceSetting("remoteStart", remoteStart);
  const [needsCode, setNeedsCode] = useDeviceSetting("remoteCode", remoteCode);
  return (
    <>
      <SettingsRow label={t("From elsewhere")}>
        <Segmented value={mode} options={remoteStartOptions(t)} onChange={setMode} />
      </SettingsRow>
      <SettingsRow label={t("Two-factor code")}>
        <span className="flex-1">{needsCode ? t("Needed to ask") : t("Not needed")}</span>
        <Switch on={needsCode} onChange={setNeedsCode} label={t("Ask for a two-factor code")} />
      </SettingsRow>
      <SettingsNote>{fromElsewhereText(mode, needsCode, "here", t)}</SettingsNote>
    </>
  );
}

function programsOf(agent: Agent, { cli, app }: Programs, t: Translator): string {
  const programs = [
    cli && `CLI ${cli.version}`,
    app && [t(APP_LABEL[agent]), app.version].filter(Boolean).join(" "),
  ];
  return programs.filter(Boolean).join(" · ") || t("Not found");
}
