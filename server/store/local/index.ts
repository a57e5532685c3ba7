import type { Store, StoreFacade, Write } from "../contract.ts";
import { PLAN_REPLACED } from "../outdated.ts";
import * as areas from "./areas.ts";
import * as computers from "./computers.ts";
import { patiently, planNumber, tx } from "./db.ts";
import * as events from "./events.ts";
import * as notes from "./notes.ts";
import * as projects from "./projects.ts";
import * as reports from "./reports.ts";
import { stateVersion } from "./rows.ts";
import * as sessions from "./sessions.ts";
import * as settings from "./settings.ts";
import * as tasks from "./tasks.ts";

/** They answer at once, so nothing comes between two of them. */
const operations: {
  [Name in keyof StoreFacade]: (
    ...input: Parameters<StoreFacade[Name]>
  ) => Awaited<ReturnType<StoreFacade[Name]>>;
} = {
  ...areas,
  ...projects,
  ...tasks,
  ...events,
  ...settings,
  ...sessions,
  ...reports,
  ...notes,
  ...computers,
  stateVersion,
};

type Operation = (...input: unknown[]) => unknown;

const write = ([name, ...input]: Write) => (operations[name] as Operation)(...input);

/** Tries again while another program holds the file, as long as that has the plan that the call was about. */
function inSamePlan<T>(work: () => T): Promise<T> {
  let plan: number | undefined;
  return patiently(() => {
    const present = planNumber();
    plan ??= present;
    if (present !== plan) throw new Error(PLAN_REPLACED);
    return work();
  });
}

/** The plan in this computer's file. */
export const localStore = {
  ...Object.fromEntries(
    Object.entries(operations).map(([name, work]) => [
      name,
      (...input: unknown[]) => inSamePlan(() => (work as Operation)(...input)),
    ]),
  ),
  // With nothing to write, another program's lock needn't be waited for.
  together: async (...writes: Write[]) =>
    writes.length === 0 ? [] : inSamePlan(() => tx(() => writes.map(write))),
} as Store;
