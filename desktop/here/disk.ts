import { browser, closeBrowser } from "./browser.ts";
import { pages } from "./contents.ts";

/** What pages kept when it was last written to the disk at the app's wish. */
let onDisk: Promise<string | null> | undefined;

export function flushStorageData(): void {
  onDisk = keptByPages();
}

async function keptByPages(): Promise<string | null> {
  const planner = [...pages].find((contents) => contents.getURL().startsWith("http:"));
  return planner ? String(await planner.executeJavaScript("JSON.stringify({ ...localStorage })")) : null;
}

/** As Windows ends it: what pages kept in the last seconds is lost, unless the app had it written. */
export async function cutBrowserOff(): Promise<void> {
  const isWritten = onDisk !== undefined && (await onDisk) === (await keptByPages());
  if (isWritten) await closeBrowser();
  else await (await browser()).kill();
}
