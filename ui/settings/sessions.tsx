"use client";

import { terminalsOn } from "../../server/domain/computers.ts";
import { useDeviceSetting } from "../sessions/device-setting.ts";
import { useTranslation } from "../shell/language.tsx";
import { Segmented, Switch } from "../shell/ui.tsx";
import { SettingsNote, SettingsRow, SettingsSection } from "./blocks.tsx";
import { DeviceText } from "./device-fields.tsx";

type SessionProps = {
  device: { terminal: string; claudeCommand: string; codexCommand: string; trustFolders: boolean };
  /** Node's name for this computer's system. */
  platform: string;
};

/** How agents start on this computer. */
export function SessionSettings({ device, platform }: SessionProps) {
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
      <SettingsRow label={t("Claude command")}>
        <DeviceText name="claudeCommand" label={t("Claude command")} stored={device.claudeCommand} />
      </SettingsRow>
      <SettingsRow label={t("Codex command")}>
        <DeviceText name="codexCommand" label={t("Codex command")} stored={device.codexCommand} />
      </SettingsRow>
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
