import { deviceConfig, updateDeviceAtOnce, withCutOff } from "../device/config.ts";
import { forgetSessionFiles } from "../device/session-files.ts";
import { revokeAllSessionTokens } from "../device/tokens.ts";
import { signInNews } from "./sign-in-news.ts";

/**
 * Agents that work here reach their plan no more, and nothing that they were started with stays. Unless it says
 * otherwise, that is the plan of the account.
 */
export function cutOffAgents(plan = deviceConfig().userId ?? "local"): void {
  const ids = Object.values(deviceConfig().sessionTokens).map(({ sessionId }) => sessionId);
  forgetSessionFiles(ids);
  if (ids.length > 0) updateDeviceAtOnce((now) => ({ cutOff: withCutOff(now, plan) }));
  revokeAllSessionTokens();
  signInNews.tell("ended");
}
