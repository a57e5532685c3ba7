import { redirect } from "next/navigation";
import type { ReactNode } from "react";
import { AccountSettings } from "../../../../../ui/settings/account.tsx";
import { AppearanceSettings } from "../../../../../ui/settings/appearance.tsx";
import { SettingsContent } from "../../../../../ui/settings/blocks.tsx";
import { ComputerSettings } from "../../../../../ui/settings/computer.tsx";
import { DataSettings } from "../../../../../ui/settings/data.tsx";
import { McpSettings } from "../../../../../ui/settings/mcp.tsx";
import { NotificationSettings } from "../../../../../ui/settings/notifications.tsx";
import { PlanningSettings } from "../../../../../ui/settings/planning.tsx";
import { PreferencesSettings } from "../../../../../ui/settings/preferences.tsx";
import { ProjectSettings } from "../../../../../ui/settings/projects.tsx";
import { SecuritySettings } from "../../../../../ui/settings/security.tsx";
import { HostedSessions, SessionSettings } from "../../../../../ui/settings/sessions.tsx";
import { ComputersView } from "../../../../../ui/views/computers/computers-view.tsx";
import { authState } from "../../../../account/connection.ts";
import { thisDevice } from "../../../../agents/this-device.ts";
import { deviceConfig } from "../../../../device/config.ts";
import { encryptedAtRest } from "../../../../device/protected-files.ts";
import { forAgents } from "../../../../domain/agents.ts";
import type { AgentTools } from "../../../../domain/types.ts";
import { MODE } from "../../../../process/mode.ts";
import { store } from "../../../../store/facade.ts";
import { legacySummary } from "../../../../store/whole-plan/legacy.ts";
import { dataCopies, dataSummary, recordedSessions } from "../../../../store/whole-plan/plan-in-use.ts";
import { accountInfo, accountPage } from "../../../data/account.ts";
import { computersPage } from "../../../data/computers-page.ts";
import { mcpSettings } from "../../../data/mcp-settings.ts";
import { projectSettings } from "../../../data/project-settings.ts";
import { type SettingsSectionId, settingsMenu } from "../../../data/settings-menu.ts";
import { plannerGate } from "../../../gate.ts";
import { getTranslation } from "../../../translation.ts";

/** Each reads only what it shows. */
const VIEWS: Record<SettingsSectionId, () => ReactNode> = {
  account: async () => <AccountSettings account={await accountPage()} />,
  async security() {
    const [t, auth] = await Promise.all([getTranslation(), authState()]);
    return <SecuritySettings account={accountInfo(auth!, t)} />;
  },
  computers: async () => <ComputersView page={await computersPage()} />,
  async data() {
    const [auth, sessionsCount, summary, copies] = await Promise.all([
      authState(),
      recordedSessions(),
      dataSummary(),
      dataCopies().catch(() => []),
    ]);
    const desktop = MODE === "desktop";
    const legacy = auth && desktop ? legacySummary() : null;
    return <DataSettings account={auth !== null} {...{ desktop, legacy, sessionsCount, summary, copies }} />;
  },
  appearance: () => <AppearanceSettings />,
  async notifications() {
    const subscriptions = await store.listPushSubscriptions().catch(() => []);
    const devices = subscriptions.map(({ endpoint, label, createdAt }) => ({ endpoint, label, createdAt }));
    return <NotificationSettings devices={devices} />;
  },
  planning: async () => <PlanningSettings settings={await store.getSettings()} />,
  preferences: async () => <PreferencesSettings preferences={await store.listPreferences()} />,
  async computer() {
    const [{ checkedAt, agents }, auth] = await Promise.all([thisDevice(), authState()]);
    const { name, remoteStart, remoteCode } = deviceConfig();
    const programs = ({ cli, app }: AgentTools) => ({ cli, app });
    return (
      <ComputerSettings
        name={name}
        elsewhere={auth && { remoteStart, remoteCode }}
        encrypted={encryptedAtRest()}
        found={checkedAt ? forAgents((agent) => programs(agents[agent])) : null}
      />
    );
  },
  async sessions() {
    if (MODE === "web") return <HostedSessions />;
    const { terminal, trustFolders, remoteAnswers, ...given } = deviceConfig();
    const device = { terminal, commands: forAgents((agent) => given[`${agent}Command`]), trustFolders };
    const answers = (await authState()) && remoteAnswers;
    return <SessionSettings device={device} platform={process.platform} remoteAnswers={answers} />;
  },
  projects: async () => <ProjectSettings {...(await projectSettings())} />,
  mcp: async () => <McpSettings mcp={await mcpSettings()} />,
};

export default async function SettingsSectionPage({ params }: { params: Promise<{ section: string }> }) {
  await plannerGate();
  const [{ section }, t, auth] = await Promise.all([params, getTranslation(), authState()]);
  const pages = settingsMenu({ account: auth !== null, desktop: MODE === "desktop" }, t).flatMap(
    (group) => group.pages,
  );
  const page = pages.find(({ id }) => id === section);
  if (!page) redirect("/settings");
  return (
    <SettingsContent title={page.label} hint={page.hint}>
      {await VIEWS[page.id]()}
    </SettingsContent>
  );
}
