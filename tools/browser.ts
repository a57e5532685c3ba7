import { type Browser, chromium } from "playwright-core";
import { browserProgram, WITHOUT } from "./browser-program.ts";

export async function launchBrowser(): Promise<Browser> {
  return chromium.launch({
    executablePath: browserProgram(),
    // Pages have their scroll bars, as a person sees them.
    ignoreDefaultArgs: ["--hide-scrollbars"],
    args: [`--disable-features=${WITHOUT.join()}`],
  });
}
