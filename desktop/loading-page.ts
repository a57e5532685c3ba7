/*
 * Builds a complete HTML page as a data: URL, which a window can load before any server answers.
 * Language and theme pick the labels and colours, and the wordmark and arrows are embedded, so the
 * page fetches nothing. The header's sizes come from the title bar's env() values, with fallbacks
 * where there is no overlay.
 */
import type { Language, Theme } from "../server/domain/types.ts";
import brand from "../ui/shell/brand-geometry.json" with { type: "json" };
import glyphs from "../ui/shell/glyphs.json" with { type: "json" };
import { THEME_COLORS } from "./state.ts";
import { desktopText } from "./texts.ts";

type Look = { language: Language; theme: Theme; wordmark: Buffer };

/** What the window shows until the server runs: the planner's own header, so that nothing jumps when it comes. */
export function loadingPage(text: string, { language, theme, wordmark }: Look): string {
  const t = (label: string) => desktopText(label, language);
  const { background, symbol, line } = THEME_COLORS[theme];
  const [left, top, width, height] = brand.viewBox.split(" ");
  // The picture serves as a mask, not as an image. The filter inverts it, so dark ink turns light
  // and lets the rectangle's fill through, while a white ground turns black and hides it. The
  // wordmark thus takes the text colour of either theme.
  const picture = `data:image/png;base64,${wordmark.toString("base64")}`;
  const page = `<!doctype html>
<html lang="${language}">
<meta charset="utf-8">
<title>Tavrenly</title>
<style>
  :root { color-scheme: ${theme}; }
  * { box-sizing: border-box; margin: 0; }
  body { display: flex; flex-direction: column; height: 100vh; overflow: hidden; background: ${background};
    color: ${symbol}; font: 13px "Segoe UI", system-ui, sans-serif; cursor: default; user-select: none; }
  header { flex: none; height: calc(max(40px, env(titlebar-area-height, 40px)) + 1px);
    border-bottom: 1px solid ${line}; app-region: drag; }
  div { display: flex; align-items: center; height: 100%; padding: 0 8px;
    width: env(titlebar-area-width, 100%); margin-left: env(titlebar-area-x, 0px); }
  button { display: grid; place-items: center; width: 32px; height: 28px; padding: 0; border: 0;
    background: none; color: inherit; opacity: .3; }
  .back { rotate: 180deg; }
  .wordmark { align-self: flex-start; width: 112px; margin: 12px 0 0 8px; }
  main { display: grid; flex: 1; place-items: center; }
</style>
<header><div>
  <button disabled aria-label="${t("Go back")}">${arrow("back")}</button>
  <button disabled aria-label="${t("Go forward")}">${arrow("forward")}</button>
  <svg class="wordmark" viewBox="${brand.viewBox}" role="img" aria-label="Tavrenly" fill="currentColor">
    <filter id="invert" color-interpolation-filters="sRGB">
      <feColorMatrix values="-1 0 0 0 1  0 -1 0 0 1  0 0 -1 0 1  0 0 0 1 0"/>
    </filter>
    <mask id="ink" style="mask-type: luminance">
      <image href="${picture}" width="${brand.imageWidth}" height="${brand.imageHeight}" filter="url(#invert)"/>
    </mask>
    <rect x="${left}" y="${top}" width="${width}" height="${height}" mask="url(#ink)"/>
  </svg>
</div></header>
<main>${text}</main>
</html>`;
  // The encoding is needed because the styles and the filter contain "#", which would otherwise
  // end the page's data and begin a fragment.
  return `data:text/html;charset=utf-8,${encodeURIComponent(page)}`;
}

/**
 * Both ways share one glyph that points right; the class "back" turns it by 180 degrees in the
 * page's styles.
 */
const arrow = (way: "back" | "forward") =>
  `<svg class="${way}" width="16" height="16" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="1.8" stroke-linecap="round" stroke-linejoin="round"><path d="${glyphs.arrowRight}"/></svg>`;
