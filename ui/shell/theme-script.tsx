import { InlineScript } from "./inline-script.tsx";

/** The desktop's theme, unless the user has chosen one in this browser. */
const script = `{
let theme = window.tavrenlyDesktop?.initialTheme ?? "dark";
try {
  const stored = localStorage.getItem("tavrenly-theme");
  if (stored === "light" || stored === "dark") theme = stored;
  if (stored === "system") theme = matchMedia("(prefers-color-scheme: dark)").matches ? "dark" : "light";
} catch {}
document.documentElement.dataset.theme = theme;
}`;

/** Stands first in the document, so that nothing is painted in the wrong colours. */
export function ThemeScript({ nonce }: { nonce?: string }) {
  return <InlineScript id="tavrenly-theme" code={script} nonce={nonce} />;
}
