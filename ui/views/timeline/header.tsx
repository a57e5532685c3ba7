import type { Dispatch, SetStateAction } from "react";
import { ZOOMS } from "../../../server/domain/day-axis.ts";
import { ViewHeader } from "../../shell/heads.tsx";
import { Icon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { Button, cx, IconButton, Segmented } from "../../shell/ui.tsx";
import { dayAt, rangeTitle } from "./scale.ts";
import type { Layers } from "./task-bar.tsx";
import type { useAxis } from "./use-axis.ts";

const LAYERS = [
  { layer: "tasks", label: "Tasks" },
  { layer: "sessions", label: "Sessions" },
  { layer: "blocks", label: "Time blocks" },
  { layer: "deadlines", label: "Deadlines" },
  { layer: "deps", label: "Dependencies" },
] as const;

export const ALL_LAYERS: Layers = { tasks: true, sessions: true, blocks: true, deadlines: true, deps: true };

type HeaderProps = {
  axis: ReturnType<typeof useAxis>;
  layers: Layers;
  onLayers: Dispatch<SetStateAction<Layers>>;
  isTight: boolean;
};

/** Which days are in view, and what of them. */
export function TimelineHeader({ axis, layers, onLayers, isTight }: HeaderProps) {
  const t = useTranslation();
  const { scale, scrollLeft, viewW } = axis;
  // A day of which only the last half hour is left doesn't count.
  const first = dayAt(scale.from, scrollLeft / scale.dayW + 0.02);
  const zoomControl = (
    <Segmented
      value={String(axis.zoom)}
      options={Object.entries(ZOOMS).map(([value, { label }]) => ({ value, label: t(label) }))}
      onChange={(zoom) => axis.zoomTo(zoom as keyof typeof ZOOMS)}
    />
  );
  return (
    <>
      <ViewHeader
        icon="timeline"
        title={t("Timeline")}
        phoneSubtitleOnly
        subtitleRoom={axis.zoom === "day" ? "sm:basis-53" : "sm:basis-45"}
        subtitle={rangeTitle(first, Math.round(viewW / scale.dayW), isTight, t)}
      >
        <span className="flex flex-none items-center gap-0.5">
          <IconButton label={t("Earlier")} onClick={() => axis.turn(-1)}>
            <Icon name="chevronLeft" />
          </IconButton>
          <IconButton label={t("Later")} onClick={() => axis.turn(1)}>
            <Icon name="chevronRight" />
          </IconButton>
          <Button className="ml-1" onClick={axis.showToday}>
            {t("Today")}
          </Button>
        </span>
        <span className="flex-1" />
        {!isTight && <span className="max-md:hidden">{zoomControl}</span>}
      </ViewHeader>
      <div className="view-bar gap-1.5 overflow-x-auto [scrollbar-width:none]">
        {isTight && zoomControl}
        {t("Show")}
        {LAYERS.map(({ layer, label }) => (
          <button
            key={layer}
            type="button"
            aria-pressed={layers[layer]}
            className={cx("btn small", !layers[layer] && "border-dashed text-dim")}
            onClick={() => onLayers((layers) => ({ ...layers, [layer]: !layers[layer] }))}
          >
            {t(label)}
          </button>
        ))}
        <span className="flex-1" />
        {!isTight && <span className="max-md:hidden">{t("Grouped by area")}</span>}
      </div>
    </>
  );
}
