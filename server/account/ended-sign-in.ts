import { processWide } from "../process/process-wide.ts";

const ENDED =
  "This computer was signed out of your account: from another device, or after a change to how you sign in.";

/** Whether a sign-in has ended that nobody at this computer ended, and nobody has read so. */
type News = { isUnread: boolean };

const ended = processWide("ended-sign-in", () => ({ news: { isUnread: false } as News }));

/** To be taken before the service is asked: once somebody signs out here, its answer is no news any more. */
export const newsOfEnd = (): News => ended.news;

export function signedOutHere(): void {
  ended.news = { isUnread: false };
}

/** What the page for signing in has to say, once. */
export function takeNewsOfEnd(): string | undefined {
  const { isUnread } = ended.news;
  ended.news.isUnread = false;
  return isUnread ? ENDED : undefined;
}
