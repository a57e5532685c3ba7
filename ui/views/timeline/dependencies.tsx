import { type MouseEvent, memo, useRef, useState } from "react";
import type { TaskEdge } from "../../../server/domain/types.ts";
import { Icon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import type { PopoverAnchor } from "../../shell/layers.ts";
import { Popover, PopoverItem, PopoverLabel } from "../../shell/popover.tsx";
import { pressable } from "../pressable.ts";
import { arrowPath } from "./bars.ts";
import type { TaskRow } from "./rows.ts";
import type { TimelineScale } from "./scale.ts";

type ArrowsProps = {
  edges: readonly TaskEdge[];
  /** By task. */
  rows: ReadonlyMap<number, TaskRow>;
  /** The part of the rows that is drawn. */
  top: number;
  bottom: number;
  scale: TimelineScale;
  onRemove: (edge: TaskEdge, first: TaskRow, waiting: TaskRow) => void;
};

/** One that was just drawn is still on its way to the server. */
const isSaved = ({ id }: TaskEdge) => id > 0;

type Arrow = { edge: TaskEdge; first: TaskRow; waiting: TaskRow };

/** What waits for what. An arrow can be pressed to remove it. */
export const Dependencies = memo(function Dependencies({
  edges,
  rows,
  top,
  bottom,
  scale,
  onRemove,
}: ArrowsProps) {
  const t = useTranslation();
  const svg = useRef<SVGSVGElement>(null);
  const [open, setOpen] = useState<(Arrow & { anchor: PopoverAnchor }) | null>(null);
  const arrows = edges.flatMap((edge): Arrow[] => {
    const [first, waiting] = [rows.get(edge.fromTaskId), rows.get(edge.toTaskId)];
    if (!first || !waiting) return [];
    const isNear = Math.min(first.y, waiting.y) < bottom && Math.max(first.y, waiting.y) + waiting.h > top;
    return isNear ? [{ edge, first, waiting }] : [];
  });

  function openAt(arrow: Arrow, anchor: PopoverAnchor) {
    if (isSaved(arrow.edge)) setOpen({ ...arrow, anchor });
  }

  /** The arrow's head, in the window. */
  function pointOf({ waiting }: Arrow): PopoverAnchor {
    const { left, top } = svg.current!.getBoundingClientRect();
    return { x: left + scale.X(waiting.span.s), y: top + waiting.y };
  }

  return (
    <>
      <svg
        ref={svg}
        className="pointer-events-none absolute top-0 left-0 z-1 size-px overflow-visible fill-none"
      >
        <title>{t("Dependencies")}</title>
        {arrows.map((arrow) => {
          const { line, head } = arrowPath(arrow.first, arrow.waiting, scale);
          const name = t("{0} waits for {1}", [arrow.waiting.task.key, arrow.first.task.key]);
          return (
            <g
              key={arrow.edge.id}
              {...pressable(() => openAt(arrow, pointOf(arrow)))}
              {...{ onClick: ({ clientX: x, clientY: y }: MouseEvent) => openAt(arrow, { x, y }) }}
              aria-label={name}
              aria-disabled={!isSaved(arrow.edge)}
              className="group/arrow pointer-events-auto cursor-pointer focus-visible:outline-none"
            >
              <title>{name}</title>
              <path d={line} strokeWidth="9" className="stroke-transparent" />
              <path
                d={line}
                strokeWidth="1.2"
                className="stroke-ctl group-hover/arrow:stroke-mut group-focus-visible/arrow:stroke-2 group-focus-visible/arrow:stroke-accent"
              />
              <path
                d={head}
                strokeWidth="1.2"
                className="stroke-dim group-hover/arrow:stroke-mut group-focus-visible/arrow:stroke-accent"
              />
            </g>
          );
        })}
      </svg>
      {open && (
        <Popover anchor={open.anchor} width={236} onClose={() => setOpen(null)}>
          <PopoverLabel>{`${open.waiting.task.key} ${t("waits for")} ${open.first.task.key}`}</PopoverLabel>
          <PopoverItem
            icon={<Icon name="x" size={14} />}
            onClick={() => {
              setOpen(null);
              onRemove(open.edge, open.first, open.waiting);
            }}
          >
            {t("Remove dependency")}
          </PopoverItem>
        </Popover>
      )}
    </>
  );
});
