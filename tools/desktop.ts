import { APP, buildAppWhenChanged } from "./app.ts";
import { runPackage } from "./packages.ts";

/** `npm run desktop`: the desktop app, built first when its sources changed. The arguments are the app's. */
export default async function desktop(args: string[]) {
  await buildAppWhenChanged();
  const { succeeded } = await runPackage(["electron/cli.js", APP, ...args]);
  if (!succeeded) process.exitCode = 1;
}
