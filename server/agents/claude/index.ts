import type { Driver } from "../driver.ts";
import { cloud } from "./cloud.ts";
import { conversations } from "./conversations.ts";
import { sessions } from "./sessions.ts";
import { settings } from "./settings.ts";
import { tool } from "./tool.ts";

export const claude: Driver = { tool, settings, conversations, sessions, cloud };
