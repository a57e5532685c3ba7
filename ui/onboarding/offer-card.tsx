import { type ReactNode, useId, useState } from "react";
import { LAYER } from "../shell/layers.ts";
import { useLaunchState } from "../shell/live-state.ts";

type Props = { title: string; width: number; children: ReactNode };

/** What the planner offers once, in the corner of the window: the page under it goes on. */
export function OfferCard({ title, width, children }: Props) {
  const id = useId();
  const [gaveWay, setGaveWay] = useState(false);
  // On a phone it would cover the answer for which an agent waits. Once that is given it stays away: it would come under
  // the finger.
  if (useLaunchState().asks.length > 0 && !gaveWay) setGaveWay(true);
  if (gaveWay) return null;
  return (
    <section
      role="dialog"
      aria-labelledby={id}
      className="card fixed right-4 bottom-4 m-0 grid max-h-[calc(100dvh-24px)] grid-cols-1 gap-2.5 overflow-y-auto bg-raised text-control text-fg2 shadow-menu max-md:inset-x-3 max-md:bottom-3 max-md:w-auto!"
      style={{ width, zIndex: LAYER.offer }}
    >
      <h2 id={id} className="card-head">
        {title}
      </h2>
      {children}
    </section>
  );
}
