import type { ReactNode } from "react";
import { SettingsShell } from "../../../../ui/settings/blocks.tsx";
import { settingsMenu } from "../../data/settings-menu.ts";
import { getTranslation } from "../../translation.ts";

export default async function SettingsLayout({ children }: { children: ReactNode }) {
  return <SettingsShell menu={settingsMenu(await getTranslation())}>{children}</SettingsShell>;
}
