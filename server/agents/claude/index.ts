import type { Driver } from "../driver.ts";
import * as activity from "./activity.ts";
import * as cloud from "./cloud.ts";
import * as conversations from "./conversations.ts";
import * as hooks from "./hooks.ts";
import * as launch from "./launch.ts";
import * as settings from "./settings.ts";
import * as tool from "./tool.ts";

export const claude: Driver = { tool, settings, conversations, launch, hooks, activity, cloud };
