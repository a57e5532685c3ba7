import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";
import { chromium } from "playwright-core";

const NAMES = ["chromium", "chromium-browser", "google-chrome", "chrome", "msedge"];

/** Starts the Chromium on PATH, or a browser made from it. */
export function launchBrowser() {
  const folders = (process.env.PATH ?? "").split(delimiter);
  const programs = folders.flatMap((folder) =>
    NAMES.flatMap((name) => [join(folder, name), join(folder, `${name}.exe`)]),
  );
  const executablePath = programs.find(existsSync);
  if (!executablePath) throw new Error(`No browser on PATH: install one of ${NAMES.join(", ")}.`);
  return chromium.launch({ executablePath });
}
