import { addStandIns, tellWhereAgentsOpen } from "../platform/path.ts";
import { APP, buildAppWhenChanged, quitApp } from "./app.ts";
import { runPackage } from "./packages.ts";
import { fetchShell } from "./shell-program.ts";

/** `npm run desktop`: the desktop app, built first when its sources changed. The arguments are the app's. */
export default async function desktop(args: string[]) {
  if (!(await fetchShell())) return;
  await buildAppWhenChanged(quitApp);
  addStandIns();
  tellWhereAgentsOpen();
  const { succeeded } = await runPackage(["electron/cli.js", APP, ...args]);
  if (!succeeded) process.exitCode = 1;
}
