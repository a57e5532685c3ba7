import {
  accountVersion,
  authState,
  canUsePlanner,
  computerAccessProblem,
  usesCloud,
} from "../account/connection.ts";
import { isNotSignedIn } from "../account/not-signed-in.ts";
import { DRIVERS } from "../agents/driver.ts";
import { checkThisDevice, refreshAgentModels, saveTools } from "../agents/tools.ts";
import { AGENTS, CLOUD_LABEL } from "../domain/agents.ts";
import { refreshFolders } from "../folders/folder-scan.ts";
import { linkProjects } from "../folders/links.ts";
import { mcpUrl } from "../process/address.ts";
import { logFailure } from "../process/log-failure.ts";
import { MODE } from "../process/mode.ts";
import { processWide } from "../process/process-wide.ts";
import { asOneRequest } from "../process/request.ts";
import { stop } from "../process/stop.ts";
import { store } from "../store/facade.ts";
import { syncThisDevice } from "./account-sync.ts";
import { pollCloud } from "./cloud.ts";
import { checkSessions } from "./health.ts";

const SECOND = 1000;
const MINUTE = 60 * SECOND;

const background = processWide("background", () => ({ started: false }));

/** Starts what the desktop's server does without being asked; only the first call in a process does anything. */
export function startBackground(): void {
  if (MODE === "web" || background.started) return;
  background.started = true;
  if (process.env.OMBRISK_EXIT_WITH_PARENT === "1") exitWithParent();
  setTimeout(checkTools, 3 * SECOND);
  setInterval(checkTools, 30 * MINUTE);
  setTimeout(refreshFolders, SECOND);
  runEvery(10 * SECOND, "session health", async () => ((await checkSessions()) ? 0 : MINUTE), {
    rests: true,
  });
  runEvery(5 * MINUTE, "agent models", () => Promise.all(AGENTS.map(refreshAgentModels)));
  runEvery(5 * SECOND, "account sync", syncAccount, { rests: true });
  for (const agent of AGENTS.filter((one) => DRIVERS[one].launch.cloud.tasks)) {
    runEvery(MINUTE, /* not translated */ `${CLOUD_LABEL[agent]} check`, () => pollCloud(agent));
  }
  runEvery(MINUTE, "project links", linkProjects);
  runEvery(MINUTE, "agent sign-ins", readAgentSignIns, { planner: true });
}

const lastSync = processWide("last-sync", () => ({ signedIn: null as boolean | null }));

async function syncAccount(): Promise<number> {
  const signedIn = (await authState()) !== null;
  // What the agents reach depends on it.
  if (lastSync.signedIn !== null && lastSync.signedIn !== signedIn) checkTools();
  lastSync.signedIn = signedIn;
  const rest = await syncThisDevice();
  await saveTools();
  return rest;
}

/** Being read is all that it is for: a service can end there what has lapsed. */
async function readAgentSignIns(): Promise<void> {
  if (await usesCloud()) await store.listConnectedAgents();
}

/** The desktop process holds the other end of our standard input and never writes: it ends when that process does. */
function exitWithParent(): void {
  process.stdin.on("end", stop).on("error", stop).resume();
}

function checkTools(): void {
  checkThisDevice(mcpUrl()).catch((failure) => console.error("[ombrisk] device check failed", failure));
}

/**
 * Runs the job at every interval, but never twice at once. Who is signed in has to be allowed to control computers,
 * or for a `planner` job to use the planner. One that `rests` answers for how long, in milliseconds, only a change in the
 * account can give it work: until then one quick question is asked in its place.
 */
export function runEvery(
  interval: number,
  name: string,
  job: () => Promise<unknown>,
  { planner = false, rests = false } = {},
): NodeJS.Timeout {
  let busy = false;
  let rest: { version: string; since: number; length: number } | null = null;
  return setInterval(async () => {
    if (busy) return;
    busy = true;
    try {
      let version = rest && (await accountVersion());
      // A clock may go back.
      if (rest && version === rest.version && Math.abs(Date.now() - rest.since) < rest.length) return;
      rest = null;
      await asOneRequest(async () => {
        if (!(await mayRun(planner))) return;
        // Before the job looks: what comes meanwhile is news.
        if (rests) version ??= await accountVersion();
        const since = Date.now();
        const answer = await job();
        if (rests && version) rest = { version, since, length: Number(answer) };
      });
    } catch (failure) {
      if (!isNotSignedIn(failure)) logFailure(name, failure);
    } finally {
      busy = false;
    }
  }, interval);
}

async function mayRun(planner: boolean): Promise<boolean> {
  const state = await authState();
  if (!state) return true;
  return planner ? canUsePlanner(state) : (await computerAccessProblem()) === null;
}
