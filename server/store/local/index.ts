import type { Store, StoreFacade, Write } from "../contract.ts";
import * as areas from "./areas.ts";
import * as computers from "./computers.ts";
import { patiently, tx } from "./db.ts";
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

/** The plan in this computer's file. Each call is tried again while another program holds that. */
export const localStore = {
  ...Object.fromEntries(
    Object.entries(operations).map(([name, work]) => [
      name,
      (...input: unknown[]) => patiently(() => (work as Operation)(...input)),
    ]),
  ),
  // With nothing to write, another program's lock needn't be waited for.
  together: async (...writes: Write[]) =>
    writes.length === 0 ? [] : patiently(() => tx(() => writes.map(write))),
} as Store;
