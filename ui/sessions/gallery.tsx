import { type KeyboardEvent, type MouseEvent, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import type { Attachment } from "../../server/domain/types.ts";
import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { CONTAINED, LAYER, useLayer } from "../shell/layers.ts";
import { cx, IconButton } from "../shell/ui.tsx";

const attachmentUrl = ({ id }: Attachment) => `/api/attachments/${id}`;

/** The images of an agent, each of which opens large. */
export function Gallery({ images }: { images: Attachment[] }) {
  const t = useTranslation();
  const [open, setOpen] = useState<number | null>(null);
  if (images.length === 0) return null;
  return (
    <div className="mt-3 grid grid-cols-2 gap-x-3 gap-y-2">
      {images.map((image, index) => (
        <button
          key={image.id}
          type="button"
          className={cx(
            "grid grid-cols-[minmax(0,1fr)] content-start gap-1.5 text-caption text-mut hover:text-fg2",
            index === 0 && images.length % 2 === 1 && "col-span-2",
          )}
          title={image.caption || t("Open image")}
          onClick={() => setOpen(index)}
        >
          <img
            src={attachmentUrl(image)}
            alt={image.caption || t("Screenshot")}
            loading="lazy"
            decoding="async"
            className="aspect-[16/10] w-full rounded-control border border-line2 bg-raised object-cover object-top"
          />
          {image.caption && (
            <span aria-hidden="true" className="line-clamp-2 wrap-anywhere">
              {image.caption}
            </span>
          )}
        </button>
      ))}
      {open !== null && <ImageViewer images={images} start={open} onClose={() => setOpen(null)} />}
    </div>
  );
}

type ViewerProps = { images: Attachment[]; start: number; onClose: () => void };

/** Where the user looks at an image in its actual size, as shares of its width and height. */
type Spot = { x: number; y: number };

const KEYS: Record<string, number> = { ArrowRight: 1, ArrowLeft: -1 };

const ROUND = "absolute top-1/2 size-9 -translate-y-1/2 rounded-full border border-line2 bg-raised";

/** The window without the bar above and a margin. */
const FITTED =
  "max-h-[calc(100dvh-var(--spacing-head)-env(titlebar-area-height,0px)-32px)] max-w-[calc(100vw-32px)]";

/** Shows images one by one over the whole window. */
function ImageViewer({ images, start, onClose }: ViewerProps) {
  const t = useTranslation();
  const panel = useRef<HTMLDivElement>(null);
  const area = useRef<HTMLDivElement>(null);
  // The agent may attach more images meanwhile.
  const [shownId, setShownId] = useState(images[start]!.id);
  const [spot, setSpot] = useState<Spot | null>(null);
  const index = Math.max(
    0,
    images.findIndex(({ id }) => id === shownId),
  );
  const image = images[index]!;
  const { caption, width, height } = image;
  const hasMore = images.length > 1;

  useLayer({ panel, modal: true }, onClose);
  useLayoutEffect(() => panel.current!.focus(), []);
  useLayoutEffect(() => {
    const { scrollWidth, scrollHeight, clientWidth, clientHeight } = area.current!;
    if (spot)
      area.current!.scrollTo(
        spot.x * scrollWidth - clientWidth / 2,
        spot.y * scrollHeight - clientHeight / 2,
      );
  }, [spot]);

  function move(by: number) {
    setShownId(images[(index + by + images.length) % images.length]!.id);
    setSpot(null);
  }

  function onKeyDown(event: KeyboardEvent) {
    CONTAINED.onKeyDown(event);
    const by = KEYS[event.key];
    if (!by || !hasMore) return;
    event.preventDefault();
    move(by);
  }

  function toggleSize(event: MouseEvent) {
    const { left, top, width, height } = event.currentTarget.getBoundingClientRect();
    // A key presses no point of it.
    const isPointed = event.detail > 0;
    const x = isPointed ? (event.clientX - left) / width : 0.5;
    const y = isPointed ? (event.clientY - top) / height : 0;
    setSpot(spot ? null : { x, y });
  }

  return createPortal(
    <div
      ref={panel}
      role="dialog"
      aria-modal="true"
      aria-label={t("Image viewer")}
      tabIndex={-1}
      className="fixed inset-x-0 top-[env(titlebar-area-height,0px)] bottom-0 flex flex-col bg-bg outline-none"
      style={{ zIndex: LAYER.dialog }}
      {...CONTAINED}
      onKeyDown={onKeyDown}
    >
      <header className="panel-head gap-3 px-4">
        {hasMore && (
          <span className="flex-none tabular-nums">
            {index + 1} / {images.length}
          </span>
        )}
        <span className="min-w-0 flex-1 truncate text-fg" title={caption}>
          {caption}
        </span>
        <span className="flex-none text-mut2 max-sm:hidden">
          {width && height && `${width}×${height} · `}
          {t.date(image.createdAt, "d MMM HH:mm")}
        </span>
        <a href={attachmentUrl(image)} download className="btn">
          <Icon name="download" size={14} />
          {t("Save")}
        </a>
        <IconButton label={t("Close (Esc)")} onClick={onClose}>
          <Icon name="x" />
        </IconButton>
      </header>
      <div className="relative min-h-0 flex-1">
        {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard has Escape and the button above */}
        {/* biome-ignore lint/a11y/useKeyWithClickEvents: as above */}
        <div
          ref={area}
          className="grid size-full overflow-auto [place-items:safe_center]"
          onClick={(event) => event.target === event.currentTarget && onClose()}
        >
          <button
            type="button"
            className={spot ? "cursor-zoom-out" : "cursor-zoom-in"}
            aria-pressed={spot !== null}
            onClick={toggleSize}
          >
            <img
              key={image.id}
              src={attachmentUrl(image)}
              alt={caption || t("Screenshot")}
              className={cx("block", spot ? "max-w-none" : FITTED)}
            />
          </button>
        </div>
        {hasMore && !spot && (
          <>
            <IconButton label={t("Previous image")} className={cx(ROUND, "left-4")} onClick={() => move(-1)}>
              <Icon name="chevronLeft" />
            </IconButton>
            <IconButton label={t("Next image")} className={cx(ROUND, "right-4")} onClick={() => move(1)}>
              <Icon name="chevronRight" />
            </IconButton>
          </>
        )}
      </div>
    </div>,
    document.body,
  );
}
