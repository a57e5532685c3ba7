import { useEffect, useState } from "react";
import { nowStamp } from "../../server/domain/dates.ts";

/**
 * The time, at most a minute old unless `every` says otherwise, in the form of the page's, with seconds or without. It
 * starts with that, and again whenever the page's data is read anew: the first refresh after midnight shows another day.
 */
export function useNow(ofPage: string, every = 60_000): string {
  const [tick, setTick] = useState({ ofPage, now: ofPage });
  useEffect(() => {
    const clock = setInterval(() => setTick({ ofPage, now: nowStamp().slice(0, ofPage.length) }), every);
    return () => clearInterval(clock);
  }, [ofPage, every]);
  return tick.ofPage === ofPage ? tick.now : ofPage;
}
