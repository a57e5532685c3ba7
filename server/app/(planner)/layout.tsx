import { headers } from "next/headers.js";
import Link from "next/link.js";
import type { ReactNode } from "react";
import { DisplayChooserHost } from "../../../ui/notes/display-chooser.tsx";
import { NoteLayoutMenu } from "../../../ui/notes/layout-menu.tsx";
import { NotesToggle } from "../../../ui/notes/notes-toggle.tsx";
import { AgentConnectCard } from "../../../ui/onboarding/connect-card.tsx";
import { CloudConnectOffer } from "../../../ui/onboarding/connect-offer.tsx";
import { ImportOffer } from "../../../ui/onboarding/import-projects.tsx";
import { LinkOffer } from "../../../ui/onboarding/link-offer.tsx";
import { Approvals } from "../../../ui/sessions/approvals.tsx";
import { AreaWorkspace } from "../../../ui/sessions/area-workspace.tsx";
import { ExecutionProvider } from "../../../ui/sessions/execution.tsx";
import { RemoteStart } from "../../../ui/sessions/run-sheet.tsx";
import { CursorOfLastPage } from "../../../ui/shell/cursor.ts";
import { AppHeader } from "../../../ui/shell/header.tsx";
import { LiveRefresh } from "../../../ui/shell/live-refresh.tsx";
import { CommandPalette } from "../../../ui/shell/palette.tsx";
import { Sidebar } from "../../../ui/shell/sidebar.tsx";
import { SidebarScript } from "../../../ui/shell/sidebar-script.tsx";
import { Toaster } from "../../../ui/shell/ui.tsx";
import { ActivityEditor } from "../../../ui/tasks/activity-editor.tsx";
import { QuickAdd } from "../../../ui/tasks/quick-add.tsx";
import { authState } from "../../account/connection.ts";
import { planOwner } from "../../account/scope.ts";
import { deviceConfig } from "../../device/config.ts";
import { linkOffers } from "../../folders/found-folders.ts";
import { MODE } from "../../process/mode.ts";
import { planInWindow } from "../../store/whole-plan/plan-in-use.ts";
import { stateVersion } from "../data/app-state.ts";
import { agentsToConnect, endpointToConnect } from "../data/connect-offers.ts";
import { executionData } from "../data/execution.ts";
import { canMovePlan } from "../data/left-plan.ts";
import { shellData } from "../data/shell.ts";
import { plannerGate } from "../gate.ts";
import { getTranslation } from "../translation.ts";

/** The frame around every page of the planner. */
export default async function PlannerLayout({ children }: { children: ReactNode }) {
  await plannerGate();
  const [t, plan, auth, { approvals, ...shell }, { isLooking, ...execution }, agents, endpoint, movesPlan] =
    await Promise.all([
      getTranslation(),
      planInWindow(),
      authState(),
      shellData(),
      executionData(),
      agentsToConnect(),
      endpointToConnect(),
      canMovePlan(),
    ]);
  const owner = planOwner(auth) ?? undefined;
  const here = MODE === "desktop" ? deviceConfig() : null;
  const found =
    auth && here?.importOffered && execution.folders
      ? linkOffers(shell.projects, shell.areas, execution.folders, here.linkOfferSeen)
      : [];
  return (
    <ExecutionProvider {...execution}>
      <div className="frame">
        {/* First, so that it knows whose texts those after it show. */}
        <LiveRefresh {...{ plan, owner, isLooking }} version={await stateVersion()} />
        <AppHeader email={auth?.user.email ?? null}>
          <NotesToggle />
          <NoteLayoutMenu />
          <DisplayChooserHost />
        </AppHeader>
        {movesPlan && (
          <p role="status" className="frame-note">
            {t(
              "Your account is still empty. The plan on this computer can move into it as long as nothing else is there:",
            )}{" "}
            <Link href="/settings/data" prefetch={false} className="link">
              {t("Settings → Data")}
            </Link>
          </p>
        )}
        {auth && !auth.mfaEnabled && (
          <p role="status" className="frame-note">
            {t(
              "Your planner and MCP are ready. Set up two-factor sign-in when you want to start sessions on your computers.",
            )}{" "}
            <a href="/login/setup?next=%2Fsettings%2Fsecurity" className="link">
              {t("Set up 2FA")}
            </a>
          </p>
        )}
        <Sidebar {...shell} Workspace={execution.desktop ? AreaWorkspace : undefined} />
        <SidebarScript nonce={(await headers()).get("x-nonce") ?? undefined} />
        <main className="sheet">{children}</main>
        {approvals.length > 0 && <Approvals items={approvals} />}
        <RemoteStart />
        <CommandPalette projects={shell.projects} />
        <QuickAdd areas={shell.areas} projects={shell.projects} />
        <ActivityEditor plan={plan} areas={shell.areas} />
        <CursorOfLastPage />
        <Toaster />
        {here && !here.importOffered && <ImportOffer areas={shell.areas} />}
        {agents.length > 0 && <CloudConnectOffer agents={agents} />}
        {agents.length === 0 && found.length > 0 && <LinkOffer items={found} areas={shell.areas} />}
        {endpoint && <AgentConnectCard url={endpoint} />}
      </div>
    </ExecutionProvider>
  );
}
