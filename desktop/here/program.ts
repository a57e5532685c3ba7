import { existsSync, readFileSync } from "node:fs";
import { createRequire, registerHooks } from "node:module";
import { dirname, join, resolve } from "node:path";
import { becomeReady, introduce } from "./app.ts";
import { openControlPort } from "./control.ts";
import { mapAddresses } from "./network.ts";

/**
 * Runs a built desktop app over Chromium, without a screen: `program.ts EXECUTABLE [APP] ARGUMENTS`. What it shows and
 * what a person could press in it, the control port tells and does (see `control.ts`).
 */
const [executable = "", ...given] = process.argv.slice(2);
const packaged = join(dirname(executable), "resources", "app");
const isPackaged = existsSync(packaged);
const folder = isPackaged ? packaged : resolve(given.find((argument) => !argument.startsWith("-")) ?? ".");

process.execPath = executable;
process.argv = [executable, ...given];
const { main, version } = JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));
const controlPort = await openControlPort();
introduce({ version, controlPort, isPackaged });
console.log(`The desktop's windows, tray and dialogs: http://127.0.0.1:${controlPort}`);

mapAddresses();
registerHooks({
  resolve: (name, context, next) =>
    name === "electron"
      ? { url: import.meta.resolve("./shell.ts"), format: "module-typescript", shortCircuit: true }
      : next(name, context),
});
// The app is written for Windows. Node itself looks at this too, so it tells the truth again right after.
const platform = process.platform;
Object.defineProperty(process, "platform", { value: "win32" });
try {
  createRequire(join(folder, "package.json"))(join(folder, main));
} finally {
  Object.defineProperty(process, "platform", { value: platform });
}
becomeReady();
