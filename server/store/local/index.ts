import type { StoreFacade } from "../contract.ts";
import * as areas from "./areas.ts";
import * as computers from "./computers.ts";
import * as events from "./events.ts";
import * as notes from "./notes.ts";
import * as projects from "./projects.ts";
import * as reports from "./reports.ts";
import { stateVersion } from "./rows.ts";
import * as sessions from "./sessions.ts";
import * as settings from "./settings.ts";
import * as tasks from "./tasks.ts";

/** The store's operations on this computer's file. They answer at once, so nothing comes between two of them. */
type LocalStore = {
  [Name in keyof StoreFacade]: (
    ...input: Parameters<StoreFacade[Name]>
  ) => Awaited<ReturnType<StoreFacade[Name]>>;
};

export const localStore: LocalStore = {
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
