import { join } from "node:path";
import { signInNews } from "./account/sign-in-news.ts";
import { dataDir } from "./device/data-dir.ts";
import { removeUnfinished } from "./device/protected-files.ts";
import { clearApprovals } from "./sessions/approvals.ts";
import { startBackground } from "./sessions/background.ts";
import { pushEvent } from "./sessions/push.ts";
import { sessionNews } from "./store/session-news.ts";
import { settleFolders } from "./store/whole-plan/plan-in-use.ts";
import { hosted } from "./strangers.ts";
import { printUnlockAddress, startedByHand } from "./unlock.ts";

/** Starts the server's own work. */
export function start(): void {
  try {
    // What waits for the user's leave is about the plan from before.
    signInNews.listen(clearApprovals);
    sessionNews.listen(pushEvent);
    hosted.isSignedIn = async (headers) => (await import("./account/web-client.ts")).isSignedIn(headers);
    for (const folder of ["", "diffs", "attachments"]) removeUnfinished(join(dataDir(), folder));
    settleFolders();
    startBackground();
    if (startedByHand()) printUnlockAddress();
  } catch (failure) {
    // The framework would go on without ever answering a request.
    console.error("Tavrenly couldn't start.", failure);
    process.exit(1);
  }
}
