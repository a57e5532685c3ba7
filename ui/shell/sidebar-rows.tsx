import type { ReactNode } from "react";
import type { Area } from "../../server/domain/types.ts";
import { AreaMark, Icon } from "./icons.tsx";
import { InlineName, type InlineNameProps } from "./row-controls.tsx";
import { cx } from "./ui.tsx";

/* What the sidebar's rows of areas and projects are made of. */

/** Keeps the room of the button that folds an area, so that its name stays where it was. */
export const AREA_NAME = "gap-1.5 pl-6.5";

/** A name being written in its place. */
export function NameRow({ className, mark, ...name }: InlineNameProps & { mark: ReactNode }) {
  return (
    <div className={cx("side-row", className)}>
      {mark}
      <InlineName {...name} />
    </div>
  );
}

export function NewButton({ onClick, children }: { onClick: () => void; children: ReactNode }) {
  return (
    <button type="button" className="side-row w-full" onClick={onClick}>
      <Icon name="plus" />
      {children}
    </button>
  );
}

/** A lone dot would be lost among the sidebar's icons: it has a ground. */
export function SidebarAreaMark({ area }: { area: Pick<Area, "id" | "picture" | "icon" | "color"> }) {
  if (area.picture || area.icon) return <AreaMark area={area} size={16} />;
  return (
    <span
      className="grid size-4 flex-none place-items-center rounded-mark"
      style={{ background: `color-mix(in srgb, ${area.color} 18%, transparent)` }}
    >
      <span className="size-1.5 rounded-full" style={{ background: area.color }} />
    </span>
  );
}
