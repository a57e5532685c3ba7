import type { Worker } from "node:worker_threads";
import { addStandIns, tellWhereAgentsOpen } from "../platform/path.ts";
import { checkSettings } from "../server/check-settings.ts";
import { alreadyRuns, startedByHand } from "../server/unlock.ts";
import { buildWhenChanged } from "./build.ts";

/** `npm start`: the planner's server in this process, built first when its sources changed. */
export default async function start(_: string[], agentsWait: Worker) {
  checkSettings();
  // A build would take the pages from under the planner that still runs.
  if (!(await alreadyRuns())) {
    await buildWhenChanged();
    addStandIns();
    await agentsWait.terminate();
    await import("../server/main.ts");
  }
  if (startedByHand()) tellWhereAgentsOpen();
}
