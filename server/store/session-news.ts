import type { EventKind } from "../domain/types.ts";
import { news } from "../process/news.ts";

/** An event that a session got. The push service listens, which tells the user's other devices. */
export const sessionNews = news<[sessionId: string, kind: EventKind, text: string]>("sessions");
