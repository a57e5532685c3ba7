import type { Store } from "../contract.ts";
import * as account from "./account.ts";
import * as areas from "./areas.ts";
import * as computers from "./computers.ts";
import * as events from "./events.ts";
import * as projects from "./projects.ts";
import * as reports from "./reports.ts";
import * as requests from "./requests.ts";
import * as sessions from "./sessions.ts";
import * as settings from "./settings.ts";
import * as tasks from "./tasks.ts";
import { joinable } from "./together.ts";

/** The plan in the signed-in account. Other computers change it too. */
export const cloudStore: Store = {
  ...areas,
  ...projects,
  ...tasks,
  ...events,
  ...settings,
  ...sessions,
  ...reports,
  ...computers,
  ...requests,
  ...account,
  ...joinable({
    ...areas.changes,
    ...projects.changes,
    ...tasks.changes,
    ...events.changes,
    ...settings.changes,
    ...sessions.changes,
    ...reports.changes,
  }),
};
