"use client";

import { useTranslation } from "../shell/language.tsx";
import { LanguageSelector } from "../shell/language-selector.tsx";
import { ThemeSelector } from "../shell/theme.tsx";
import { SettingsRow, SettingsSection } from "./blocks.tsx";

export function AppearanceSettings() {
  const t = useTranslation();
  return (
    <SettingsSection>
      <SettingsRow label={t("Theme")}>
        <ThemeSelector />
      </SettingsRow>
      <SettingsRow label={t("Language")}>
        <LanguageSelector />
      </SettingsRow>
    </SettingsSection>
  );
}
