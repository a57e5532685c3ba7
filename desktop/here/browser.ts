import { type Chromium, startChromium } from "./chromium.ts";
import { getPath } from "./folders.ts";

let chromium: Promise<Chromium> | undefined;

/** The one behind all windows. What its pages keep lies in the app's profile. */
export function browser(): Promise<Chromium> {
  chromium ??= startChromium(getPath("sessionData"));
  return chromium;
}

export async function closeBrowser(): Promise<void> {
  await (await chromium)?.close();
}
