import type { Metadata } from "next";
import { headers } from "next/headers.js";
import type { ReactNode } from "react";
import { preload } from "react-dom";
import { LanguageProvider } from "../../ui/shell/language.tsx";
import { getTranslation } from "./translation.ts";
import "../../ui/shell/theme.css";

const font = new URL("@fontsource-variable/geist/files/geist-latin-wght-normal.woff2", import.meta.url);

/** Runs before anything is painted, so that no page shows in the other theme first. */
const THEME_SCRIPT = `{
  let theme = window.tavrenlyDesktop?.initialTheme ?? "dark";
  try {
    const chosen = localStorage.getItem("tavrenly-theme");
    if (chosen === "light" || chosen === "dark") theme = chosen;
    if (chosen === "system") theme = matchMedia("(prefers-color-scheme: dark)").matches ? "dark" : "light";
  } catch {}
  document.documentElement.dataset.theme = theme;
}`;

export async function generateMetadata(): Promise<Metadata> {
  const t = await getTranslation();
  return {
    title: "Tavrenly",
    applicationName: "Tavrenly",
    description: t("Tasks, time blocks and agent sessions in one place."),
    referrer: "no-referrer",
  };
}

export default async function RootLayout({ children }: { children: ReactNode }) {
  const { language } = await getTranslation();
  const nonce = (await headers()).get("x-nonce") ?? undefined;
  preload(font.href, { as: "font", type: "font/woff2", crossOrigin: "" });
  return (
    <html lang={language} data-theme="dark" suppressHydrationWarning>
      <head>
        <script
          id="tavrenly-theme"
          nonce={nonce}
          // A browser hides the nonce of a script that has run.
          suppressHydrationWarning
          // biome-ignore lint/security/noDangerouslySetInnerHtml: it must stand in the page to run this early.
          dangerouslySetInnerHTML={{ __html: THEME_SCRIPT }}
        />
      </head>
      <body>
        <LanguageProvider language={language}>{children}</LanguageProvider>
      </body>
    </html>
  );
}
