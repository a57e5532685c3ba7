import { browser, closeBrowser } from "./browser.ts";
import { pages } from "./contents.ts";

/** What pages kept when it was last written to the disk at the app's wish. */
let onDisk: Promise<unknown> | undefined;

const inPlanner = async (script: string) =>
  [...pages].find((contents) => contents.getURL().startsWith("http:"))?.executeJavaScript(script);

export function flushStorageData(): void {
  onDisk = inPlanner("JSON.stringify({ ...localStorage })");
}

/** As Windows ends it: what pages kept in the last seconds is lost, unless the app had it written. */
export async function cutBrowserOff(): Promise<void> {
  const written = await onDisk;
  if (!written) {
    await (await browser()).kill();
    return;
  }
  const keepsNothing = "Storage.prototype.setItem = () => {}";
  await inPlanner(`localStorage.clear(); Object.assign(localStorage, ${written}); ${keepsNothing}`);
  await closeBrowser();
}
