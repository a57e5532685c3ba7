import type { Metadata } from "next";
import { headers } from "next/headers.js";
import type { ReactNode } from "react";
import { preload } from "react-dom";
import { ClockProvider } from "../../ui/shell/clock.tsx";
import { EarlyPresses } from "../../ui/shell/early-presses.ts";
import { EarlyScript } from "../../ui/shell/early-script.tsx";
import { LanguageProvider } from "../../ui/shell/language.tsx";
import { SinglePresses } from "../../ui/shell/presses.ts";
import { ThemeSync } from "../../ui/shell/theme.tsx";
import { ThemeScript } from "../../ui/shell/theme-script.tsx";
import { toStamp } from "../domain/dates.ts";
import { getTranslation } from "./translation.ts";
import "../../ui/shell/theme.css";

const font = new URL("@fontsource-variable/geist/files/geist-latin-wght-normal.woff2", import.meta.url);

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
  const now = new Date();
  preload(font.href, { as: "font", type: "font/woff2", crossOrigin: "" });
  return (
    // The script turns the theme before the page comes to life.
    <html lang={language} data-theme="dark" suppressHydrationWarning>
      <head>
        <ThemeScript nonce={nonce} />
        <EarlyScript nonce={nonce} />
        {/* Among the framework's metadata they are put anew at every refresh, and the browser fetches them again. */}
        <link rel="icon" href="/favicon.ico" sizes="48x48" type="image/x-icon" />
        <link rel="manifest" href="/manifest.webmanifest" />
      </head>
      <body>
        <LanguageProvider language={language}>
          <ThemeSync />
          <SinglePresses />
          <ClockProvider time={now.getTime()} now={toStamp(now)}>
            {children}
          </ClockProvider>
          <EarlyPresses />
        </LanguageProvider>
      </body>
    </html>
  );
}
