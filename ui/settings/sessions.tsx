"use client";

import { AGENTS } from "../../server/domain/agents.ts";
import { terminalsOn } from "../../server/domain/computers.ts";
import type { Agent } from "../../server/domain/types.ts";
import { useDeviceSetting } from "../sessions/device-setting.ts";
import { useTranslation } from "../shell/language.tsx";
import { Segmented, Switch } from "../shell/ui.tsx";
import { SettingsNote, SettingsRow, SettingsSection } from "./blocks.tsx";
import { DeviceText } from "./device-fields.tsx";

type SessionProps = {
  device: { terminal: string; commands: Record<Agent, string>; trustFolders: boolean };
  /** Node's name for this computer's system. */
  platform: string;
  /** Whether its agents may be answered from elsewhere. Null without an account, where nobody can. */
  remoteAnswers: boolean | null;
};

/** How agents start on this computer, and from where they may be answered. */
export function SessionSettings({ remoteAnswers, ...starting }: SessionProps) {
  return (
    <>
      <StartingSessions {...starting} />
      {remoteAnswers !== null && <AnsweringAgents stored={remoteAnswers} />}
    </>
  );
}

function AnsweringAgents({ stored }: { stored: boolean }) {
  const t = useTranslation();
  const [isOn, setOn] = useDeviceSetting("remoteAnswers", stored);
  return (
    <SettingsSection title={t("Answering agents")}>
      <SettingsRow label={t("Answer from elsewhere")}>
        <span className="flex-1">{isOn ? t("From any of your devices") : t("Only on this computer")}</span>
        <Switch on={isOn} onChange={setOn} label={t("Answer agents from elsewhere")} />
      </SettingsRow>
      <SettingsNote>
        {isOn
          ? t(
              "When Claude Code in a session started here wants your permission for a tool, Tavrenly asks you on all your devices too, for up to 10 minutes, while the terminal asks as well: the first answer counts. Questions agents ask with ask_user can be answered from the web app or another computer too, with a two-factor code from the last few minutes. Applies to sessions started from now on.",
            )
          : t(
              "Agents' questions and permission requests are answered here: in this window, or in the agent's terminal. Turn this on to answer them from your phone or another computer too.",
            )}
      </SettingsNote>
    </SettingsSection>
  );
}

const COMMAND: Record<Agent, string> = { claude: "Claude command", codex: "Codex command" };

function StartingSessions({ device, platform }: Omit<SessionProps, "remoteAnswers">) {
  const t = useTranslation();
  const terminals = terminalsOn(platform);
  const [terminal, setTerminal] = useDeviceSetting("terminal", device.terminal);
  const [trust, setTrust] = useDeviceSetting("trustFolders", device.trustFolders);
  return (
    <SettingsSection title={t("Starting sessions")}>
      {terminals[0] && (
        <SettingsRow label={t("Terminal")}>
          <Segmented
            value={terminals.some(({ value }) => value === terminal) ? terminal : terminals[0].value}
            options={terminals}
            onChange={setTerminal}
          />
        </SettingsRow>
      )}
      {AGENTS.map((agent) => (
        <SettingsRow key={agent} label={t(COMMAND[agent])}>
          <DeviceText name={`${agent}Command`} label={t(COMMAND[agent])} stored={device.commands[agent]} />
        </SettingsRow>
      ))}
      <SettingsRow label={t("Trust session folders")}>
        <span className="flex-1">{trust ? t("Answered for you") : t("You answer in the terminal")}</span>
        <Switch on={trust} onChange={setTrust} label={t("Trust session folders")} />
      </SettingsRow>
      <SettingsNote>
        {t(
          "Claude Code and Codex ask whether you trust a folder the first time they start there. When this is on, Tavrenly says yes for the folder a session starts in, just before it starts, so the session doesn't wait for you. A yes also lets the agent use that folder's own settings, hooks and MCP servers.",
        )}
      </SettingsNote>
    </SettingsSection>
  );
}

/** On a host no agents run. */
export function HostedSessions() {
  const t = useTranslation();
  return (
    <SettingsSection
      title={t("Agent sessions")}
      note={t(
        "Claude Code and Codex run in terminals on your computers, so they connect to the Tavrenly desktop app. From here you can ask a computer to start a session; each computer's own settings say whether asking needs a fresh two-factor code and whether it waits for you there (Settings → Computers).",
      )}
    >
      <SettingsRow label={t("Status")}>{t("Handled by the desktop app")}</SettingsRow>
    </SettingsSection>
  );
}
