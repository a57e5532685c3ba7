import type { ReactNode } from "react";
import { SettingsShell } from "../../../../ui/settings/blocks.tsx";
import { authState } from "../../../account/connection.ts";
import { MODE } from "../../../process/mode.ts";
import { settingsMenu } from "../../data/settings-menu.ts";
import { getTranslation } from "../../translation.ts";

export default async function SettingsLayout({ children }: { children: ReactNode }) {
  const [t, auth] = await Promise.all([getTranslation(), authState()]);
  const menu = settingsMenu({ account: auth !== null, desktop: MODE === "desktop" }, t);
  return <SettingsShell menu={menu}>{children}</SettingsShell>;
}
