import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";

/**
 * Without a window the browser still loads the pages of its address bar for every new one, and a spare process
 * beside it: ten times the work of an empty page. The last such list counts, so Playwright's own comes again.
 */
export const WITHOUT = [
  ...["WebUIOmniboxPopup", "WebUIOmniboxAimPopup", "WebUIOmniboxFullPopup", "SpareRendererForSitePerProcess"],
  ...[
    "AvoidUnnecessaryBeforeUnloadCheckSync",
    "DestroyProfileOnBrowserClose",
    "HttpsUpgrades",
    "MediaRouter",
  ],
  ...["OptimizationHints", "PaintHolding", "ThirdPartyStoragePartitioning"],
];

/** This machine's Chromium, Chrome or Edge. On Debian as root it is installed when there is none. */
export function browserProgram(): string {
  return installedBrowser() ?? installBrowser();
}

function installedBrowser(): string | undefined {
  return places().find((place) => existsSync(place));
}

function places(): string[] {
  const { env, platform } = process;
  if (platform === "win32") {
    const folders = [env.PROGRAMFILES, env["PROGRAMFILES(X86)"], env.LOCALAPPDATA].filter((path) => !!path);
    const programs = ["Google/Chrome/Application/chrome.exe", "Microsoft/Edge/Application/msedge.exe"];
    return programs.flatMap((program) => folders.map((folder) => join(folder as string, program)));
  }
  if (platform === "darwin") {
    const apps = ["Google Chrome", "Microsoft Edge", "Chromium"];
    return apps.map((app) => `/Applications/${app}.app/Contents/MacOS/${app}`);
  }
  const programs = [
    "chromium",
    "chromium-browser",
    "google-chrome",
    "google-chrome-stable",
    "microsoft-edge",
  ];
  const folders = (env.PATH ?? "").split(delimiter);
  return programs.flatMap((program) => folders.map((folder) => join(folder, program)));
}

/** Only the set-up of a bare Debian machine, such as a build server: elsewhere the person decides. */
function installBrowser(): string {
  if (existsSync("/etc/debian_version") && process.getuid?.() === 0) {
    console.log("Installing Chromium for the browser tests.");
    const apt = (...args: string[]) => spawnSync("apt-get", args, { stdio: ["ignore", "ignore", "inherit"] });
    apt("update");
    apt("install", "--yes", "--no-install-recommends", "chromium");
    const installed = installedBrowser();
    if (installed) return installed;
  }
  throw new Error("The browser tests need Chrome, Edge or Chromium: install one of them.");
}
