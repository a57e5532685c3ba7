import type { ReactNode } from "react";
import { SettingsShell } from "../../../../ui/settings/blocks.tsx";
import { authState } from "../../../account/connection.ts";
import { settingsMenu } from "../../data/settings-menu.ts";
import { getTranslation } from "../../translation.ts";

export default async function SettingsLayout({ children }: { children: ReactNode }) {
  const [t, auth] = await Promise.all([getTranslation(), authState()]);
  return <SettingsShell menu={settingsMenu(auth !== null, t)}>{children}</SettingsShell>;
}
