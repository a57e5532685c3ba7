import * as account from "./account.ts";
import * as agents from "./agents.ts";
import * as approvals from "./approvals.ts";
import * as areas from "./areas.ts";
import * as computers from "./computers.ts";
import * as consent from "./consent.ts";
import * as data from "./data.ts";
import * as events from "./events.ts";
import * as folders from "./folders.ts";
import * as notes from "./notes.ts";
import * as notifications from "./notifications.ts";
import * as projects from "./projects.ts";
import * as requests from "./requests.ts";
import * as sessions from "./sessions.ts";
import * as settings from "./settings.ts";
import * as tasks from "./tasks.ts";

/**
 * The planner's actions by name: the allow-list of `POST /api/actions/NAME`, and the type of `ui/actions.ts`.
 *
 * An action is a plain async function: its arguments come from the page as JSON (an undefined one as null) and
 * are checked by hand, its answer goes back as JSON, and what it throws reaches the user as an error toast. The
 * route has run `guardAction` before.
 *
 * An answer given through `refreshAndAnswer` makes the page read its data again; one with `redirect` opens that
 * page instead.
 */
export const plannerActions = {
  ...tasks,
  ...events,
  ...areas,
  ...projects,
  ...settings,
  ...data,
  ...agents,
  ...computers,
  ...folders,
  ...approvals,
  ...sessions,
  ...requests,
  ...notes,
  ...notifications,
  ...account,
  ...consent,
};

/** These start agents on a computer or control one: the route asks before them whether the caller may. */
export const CONTROLS_COMPUTERS: ReadonlySet<string> = new Set<keyof typeof plannerActions>([
  "startSessionAction",
  "resumeSessionAction",
  "reopenSessionAction",
  "requestChangesAction",
  "answerAskAction",
  "approveLaunchAction",
  "updateDeviceSettingsAction",
  "renameDeviceAction",
  "setDefaultDeviceAction",
  "requestSessionAction",
  "requestResumeAction",
  "requestChangesRemoteAction",
]);

/** These work also when nobody can tell who is signed in, or for a window that shows another plan. */
export const NEEDS_NO_SIGN_IN: ReadonlySet<string> = new Set<keyof typeof plannerActions>(["signOutAction"]);
