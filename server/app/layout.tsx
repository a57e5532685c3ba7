import type { ReactNode } from "react";
import { LanguageProvider } from "../../ui/shell/language.tsx";
import { getTranslation } from "./translation.ts";

export default async function RootLayout({ children }: { children: ReactNode }) {
  const { language } = await getTranslation();
  return (
    <html lang={language}>
      <body>
        <LanguageProvider language={language}>{children}</LanguageProvider>
      </body>
    </html>
  );
}
