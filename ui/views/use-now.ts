import { momentOf, toStamp } from "../../server/domain/dates.ts";
import { useClock } from "../shell/live-state.ts";

/**
 * The time, at most a minute old unless `every` says otherwise, in the form of the page's, with seconds or without. It
 * starts with that, and is never behind it: the first refresh after midnight shows another day.
 */
export const useNow = (ofPage: string, every = 60_000): string =>
  toStamp(new Date(useClock(every, momentOf(ofPage)))).slice(0, ofPage.length);
