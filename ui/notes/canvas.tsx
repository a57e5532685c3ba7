import { type KeyboardEvent, type PointerEvent, useRef } from "react";
import { normalRegion } from "../../server/domain/note-workspace.ts";
import type { NoteRegion } from "../../server/domain/types.ts";
import { useTranslation } from "../shell/language.tsx";
import { startDrag } from "../shell/pointer-drag.ts";
import { cx } from "../shell/ui.tsx";
import { boxOf } from "./controls.tsx";
import { clamped, dragged, type Edge, isSound, type SpacePreview } from "./space-regions.ts";
import type { NoteScreen } from "./workspace.ts";

/** A space or a card. */
export type Item = NoteRegion & { key: string; name: string };

type Props = {
  screen: NoteScreen;
  items: readonly Item[];
  isSpaces: boolean;
  /** What the spaces would hold; none when single cards are arranged. */
  spaces: readonly SpacePreview[];
  selected: string | null;
  /** The selected item's region while it is drawn. */
  pending: NoteRegion | null;
  least: { width: number; height: number };
  onSelect: (key: string) => void;
  onDraw: (region: NoteRegion | null) => void;
  onCommit: (key: string, region: NoteRegion) => void;
};

const STEP = 0.01;

const ARROWS: Record<string, [across: number, down: number]> = {
  ArrowLeft: [-STEP, 0],
  ArrowRight: [STEP, 0],
  ArrowUp: [0, -STEP],
  ArrowDown: [0, STEP],
};

/** The screen in small, on which its spaces or cards are moved and resized. */
export function Canvas(props: Props) {
  const { screen, items, isSpaces, spaces, selected, pending, least, onSelect, onDraw, onCommit } = props;
  const t = useTranslation();
  const canvas = useRef<HTMLDivElement>(null);
  const ratio = screen.width / screen.height;

  /** Follows the pointer from the item's place, by one of its handles or as a whole. */
  function press(event: PointerEvent, { key, ...item }: Item, edge: Edge | null, cursor: Cursor) {
    const { width, height } = canvas.current!.getBoundingClientRect();
    const { x, y } = event.nativeEvent;
    const from = (key === selected && pending) || item;
    const at = (pointer: { x: number; y: number }) =>
      dragged(from, edge, (pointer.x - x) / width, (pointer.y - y) / height, least);
    startDrag(event, {
      cursor,
      threshold: 1,
      touch: true,
      onMove: (pointer) => onDraw(at(pointer)),
      onEnd(release) {
        if (release && Math.hypot(release.x - x, release.y - y) > 1) onCommit(key, at(release));
        else onDraw(null);
      },
    });
  }
  function move(event: KeyboardEvent, { key, ...item }: Item) {
    const arrow = ARROWS[event.key];
    if (!arrow) return;
    event.preventDefault();
    const [across, down] = arrow;
    const { x, y, width, height } = (key === selected && pending) || item;
    const next = event.shiftKey
      ? { x, y, width: width + across, height: height + down }
      : { x: x + across, y: y + down, width, height };
    onCommit(key, clamped(next, least));
  }

  return (
    <div
      ref={canvas}
      className="relative mx-auto min-h-[220px] rounded-control border border-line2 bg-track"
      style={{ aspectRatio: ratio, width: `min(100%, ${Math.round(52 * ratio)}vh)` }}
    >
      {items.length === 0 && (
        <p className="absolute inset-0 grid place-items-center text-mut">
          {isSpaces
            ? t("Show notes and choose a grouping to arrange spaces.")
            : t("Show notes to arrange them here.")}
        </p>
      )}
      {spaces.map((space) => (
        <CardPreviews key={space.key} screen={screen} space={space} />
      ))}
      {items.map((item) => {
        const space = spaces.find(({ key }) => key === item.key);
        const region = space ?? ((item.key === selected && pending) || item);
        const isWrong = space && !isSound(space);
        const free = space?.preview.clearance;
        return (
          // biome-ignore lint/a11y/noStaticElementInteractions: it hears what happens to its buttons
          <div
            key={item.key}
            className={cx("absolute touch-none", item.key === selected && "z-1")}
            style={boxOf(region)}
            onFocus={() => onSelect(item.key)}
            onClick={() => onDraw(null)}
            onKeyDown={(event) => move(event, item)}
          >
            <button
              type="button"
              className={cx(
                "absolute inset-0 flex cursor-grab flex-col items-start overflow-hidden rounded-control border px-2.5 py-2 text-caption",
                isWrong ? "border-danger" : item.key === selected ? "border-accent" : "border-ctl",
                !space && "bg-fill",
                // Its words stand where it has no cards.
                free && free.top < free.bottom && "justify-end",
              )}
              aria-label={t("Move {0}", [item.name])}
              onPointerDown={(event) => press(event, item, null, "grabbing")}
            >
              <span className={cx("flex max-w-full text-fg2", space && CHIP)}>
                <span className="truncate">{item.name}</span>
                {space && <span className="flex-none whitespace-pre"> · {space.count}</span>}
              </span>
              {space && (
                <span className={cx("max-w-full truncate text-mut", CHIP)}>
                  {t("Room for {0}", [space.preview.capacity])}
                </span>
              )}
            </button>
            {HANDLES.map(({ edge, place, cursor }) => (
              <button
                key={edge}
                type="button"
                tabIndex={-1}
                className={cx("absolute", place)}
                style={{ cursor }}
                aria-label={t("Resize {0} from {1}", [item.name, t(EDGE_LABEL[edge])])}
                title={t("Resize from {0}", [t(EDGE_LABEL[edge])])}
                onPointerDown={(event) => press(event, item, edge, cursor)}
              >
                {edge.length === 2 && <span className="absolute inset-[3px] bg-dim" />}
              </button>
            ))}
          </div>
        );
      })}
    </div>
  );
}

/** Words over the cards. */
const CHIP = "rounded-mark bg-raised px-1";

function CardPreviews({ screen, space }: { screen: NoteScreen; space: SpacePreview }) {
  const t = useTranslation();
  const titles = screen.notes.filter(({ groupKey }) => groupKey === space.key).map(({ title }) => title);
  const area = { x: 0, y: 0, width: screen.width, height: screen.height };
  return space.preview.cards.map((card, index) => (
    <span
      // biome-ignore lint/suspicious/noArrayIndexKey: it is the place that counts
      key={index}
      role="img"
      className={cx(
        "absolute grid place-items-center overflow-hidden rounded-mark border px-1 text-tiny",
        card.overflow ? "border-danger border-dashed text-danger" : "border-line2 bg-fill text-mut",
      )}
      style={boxOf(normalRegion(area, card))}
      aria-label={t("Card preview: {0}", [titles[index] ?? index + 1])}
    >
      <span className="max-w-full truncate">
        {index + 1}. {titles[index]}
      </span>
    </span>
  ));
}

type Cursor = Parameters<typeof startDrag>[1]["cursor"];

const EDGE_LABEL: Record<Edge, string> = /* translated */ {
  n: "top edge",
  s: "bottom edge",
  w: "left edge",
  e: "right edge",
  nw: "top-left corner",
  ne: "top-right corner",
  sw: "bottom-left corner",
  se: "bottom-right corner",
};

const HANDLES: { edge: Edge; place: string; cursor: Cursor }[] = [
  { edge: "n", place: "inset-x-3 top-0 h-2.5", cursor: "ns-resize" },
  { edge: "s", place: "inset-x-3 bottom-0 h-2.5", cursor: "ns-resize" },
  { edge: "w", place: "inset-y-3 left-0 w-2.5", cursor: "ew-resize" },
  { edge: "e", place: "inset-y-3 right-0 w-2.5", cursor: "ew-resize" },
  { edge: "nw", place: "top-0 left-0 size-3", cursor: "nwse-resize" },
  { edge: "ne", place: "top-0 right-0 size-3", cursor: "nesw-resize" },
  { edge: "sw", place: "bottom-0 left-0 size-3", cursor: "nesw-resize" },
  { edge: "se", place: "right-0 bottom-0 size-3", cursor: "nwse-resize" },
];
