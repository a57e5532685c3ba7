import type { ReactNode } from "react";
import { preload } from "react-dom";
import { LanguageProvider } from "../../ui/shell/language.tsx";
import { getTranslation } from "./translation.ts";
import "../../ui/shell/theme.css";

const font = new URL("@fontsource-variable/geist/files/geist-latin-wght-normal.woff2", import.meta.url);

export default async function RootLayout({ children }: { children: ReactNode }) {
  const { language } = await getTranslation();
  preload(font.href, { as: "font", type: "font/woff2", crossOrigin: "" });
  return (
    <html lang={language} data-theme="dark">
      <body>
        <LanguageProvider language={language}>{children}</LanguageProvider>
      </body>
    </html>
  );
}
