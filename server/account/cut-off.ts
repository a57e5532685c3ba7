import { deviceConfig } from "../device/config.ts";
import { forgetSessionFiles } from "../device/session-files.ts";
import { revokeAllSessionTokens } from "../device/tokens.ts";
import { signInNews } from "./sign-in-news.ts";

/** Agents that work here for the account reach its plan no more, and nothing that they were started with stays. */
export function cutOffAgents(): void {
  forgetSessionFiles(Object.values(deviceConfig().sessionTokens).map(({ sessionId }) => sessionId));
  revokeAllSessionTokens();
  signInNews.tell("ended");
}
