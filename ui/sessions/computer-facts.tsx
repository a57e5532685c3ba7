import type { ReactNode } from "react";
import { cx } from "../shell/ui.tsx";

/* How a computer is shown wherever it stands. */

/** A word about it, beside its name. */
export function ComputerTag({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <span
      className="inline-flex flex-none items-center gap-1 rounded-mark border border-ctl px-1.5 text-caption text-mut"
      title={title}
    >
      {children}
    </span>
  );
}

/** Filled while it is on. */
export function PresenceDot({ isOnline }: { isOnline: boolean }) {
  return (
    <span
      className={cx(
        "mr-1.5 inline-block size-1.75 rounded-full border align-[1px]",
        isOnline ? "border-fg3 bg-fg3" : "border-mut2",
      )}
    />
  );
}
