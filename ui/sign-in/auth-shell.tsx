import type { ReactNode } from "react";
import { LiveRefresh } from "../shell/live-refresh.tsx";
import { BrandWordmark } from "../shell/wordmark.tsx";

type Props = {
  note: ReactNode;
  /** Off for a page that can be read only once. */
  liveRefresh?: boolean;
  children: ReactNode;
};

/** The frame of the pages before the planner. It notices a sign-in that was finished in another window. */
export function AuthShell({ note, liveRefresh = true, children }: Props) {
  return (
    <main className="grid h-dvh place-items-center overflow-y-auto p-6">
      <div className="grid w-full max-w-[380px] justify-items-center">
        <BrandWordmark className="w-42 text-fg" />
        <p className="wrap-anywhere mt-3 text-balance text-center text-control text-mut">{note}</p>
        <div className="mt-10 w-full">{children}</div>
      </div>
      {liveRefresh && <LiveRefresh refreshOnMount />}
    </main>
  );
}
