import { news } from "../process/news.ts";

/** A sign-in of this computer began or ended. The approvals that wait here listen: they end with it. */
export const signInNews = news<[change: "began" | "ended"]>("sign-ins");
