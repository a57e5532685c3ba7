"use client";

import { type ChangeEvent, type KeyboardEvent, useLayoutEffect, useRef, useState } from "react";
import { AREA_ICON_GROUPS, findAreaIcons } from "../../server/domain/icons.ts";
import type { Area } from "../../server/domain/types.ts";
import { iconLabel, searchAreaIcons } from "./area-icon-search.ts";
import { readAreaPicture } from "./area-picture.ts";
import { AreaIconSvg, AreaPicture, Icon } from "./icons.tsx";
import { useTranslation } from "./language.tsx";
import { PopoverItem, PopoverLabel } from "./popover.tsx";
import { toast } from "./ui.tsx";

/** How far below the list's top the icon in use stands when the list opens. */
const ABOVE_CURRENT = 64;

const ALL_ICONS = findAreaIcons("");

/** The cell that an arrow key leads to; up and down stay in the column, past rows that don't reach it. */
function cellBeside(cell: HTMLElement, cells: HTMLElement[], key: string): HTMLElement | undefined {
  const at = cells.indexOf(cell);
  const isInColumn = (other: HTMLElement) => other.offsetLeft === cell.offsetLeft;
  if (key === "ArrowLeft") return cells[at - 1];
  if (key === "ArrowRight") return cells[at + 1];
  if (key === "ArrowUp") return cells.slice(0, at).findLast(isInColumn);
  if (key === "ArrowDown") return cells.slice(at + 1).find(isInColumn);
}

type IconProps = { area: Area; onPick: (icon: string | null) => void };

export function IconChooser({ area, onPick }: IconProps) {
  const t = useTranslation();
  const list = useRef<HTMLDivElement>(null);
  const [typed, setTyped] = useState("");
  const query = typed.trim();
  const found = query ? searchAreaIcons(query, t) : [];
  const shown = query ? found : ALL_ICONS;
  // Tab stops at one icon only, or the entries below them would be hundreds of presses away.
  const [focused, setFocused] = useState<string | null>(null);
  const tabStop = [focused, area.icon].find((id) => id && shown.includes(id)) ?? shown[0];

  useLayoutEffect(() => {
    const current = list.current!.querySelector<HTMLElement>("[aria-pressed='true']");
    if (current) list.current!.scrollTop = current.offsetTop - ABOVE_CURRENT;
  }, []);

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || event.nativeEvent.isComposing || !found[0]) return;
    event.preventDefault();
    onPick(found[0]);
  };
  const onArrow = (event: KeyboardEvent<HTMLElement>) => {
    const cells = [...list.current!.querySelectorAll("button")];
    const next = cellBeside(event.currentTarget, cells, event.key);
    if (!next) return;
    event.preventDefault();
    next.focus();
  };
  const grid = (ids: string[]) => (
    <div className="grid grid-cols-8">
      {ids.map((id) => {
        const label = iconLabel(id, t.language);
        return (
          <button
            key={id}
            type="button"
            className="grid h-7 place-items-center rounded-mark hover:bg-hover aria-pressed:bg-sel"
            aria-label={label}
            title={label}
            aria-pressed={id === area.icon}
            tabIndex={id === tabStop ? 0 : -1}
            onFocus={() => setFocused(id)}
            onKeyDown={onArrow}
            onClick={() => onPick(id)}
          >
            <AreaIconSvg icon={id} color={area.color} size={15} />
          </button>
        );
      })}
    </div>
  );
  return (
    <>
      <Heading text={t("Icon")} onRemove={area.icon ? () => onPick(null) : undefined} />
      <div className="px-1.5 pb-1.5">
        <input
          className="field"
          placeholder={t("Search icons")}
          aria-label={t("Search icons")}
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
          onKeyDown={onKeyDown}
        />
      </div>
      {/* As high with few icons as with all: the menu would move away from the pointer with each letter typed. */}
      <div ref={list} className="relative h-[204px] overflow-y-auto overscroll-contain px-1.5">
        {query
          ? grid(found)
          : Object.entries(AREA_ICON_GROUPS).map(([group, icons]) => (
              <div key={group}>
                <div className="px-1 pt-1.5 pb-0.5 text-caption text-mut2">{t(group)}</div>
                {grid(Object.keys(icons))}
              </div>
            ))}
        {query && found.length === 0 && (
          <p className="px-1 py-2 text-control text-mut">{t("No icons match.")}</p>
        )}
      </div>
    </>
  );
}

function Heading({ text, onRemove }: { text: string; onRemove?: () => void }) {
  const t = useTranslation();
  return (
    <div className="flex items-center justify-between pr-1.5">
      <PopoverLabel>{text}</PopoverLabel>
      {onRemove && (
        <button
          type="button"
          className="link text-caption text-mut"
          title={t("Show the area's dot instead")}
          onClick={onRemove}
        >
          {t("Remove")}
        </button>
      )}
    </div>
  );
}

type PictureProps = { area: Area; onPick: (picture: string | null) => void };

export function PictureChooser({ area, onPick }: PictureProps) {
  const t = useTranslation();
  const field = useRef<HTMLInputElement>(null);
  const [reading, setReading] = useState(false);

  const read = async ({ currentTarget }: ChangeEvent<HTMLInputElement>) => {
    const file = currentTarget.files?.[0];
    if (!file) return;
    setReading(true);
    try {
      onPick(await readAreaPicture(file, t));
    } catch (failure) {
      toast((failure instanceof Error && failure.message) || t("That picture couldn't be read."), "error");
    }
    setReading(false);
    // The same file can be chosen again.
    currentTarget.value = "";
  };
  const offer = area.picture ? t("Replace the picture…") : t("Use a picture, such as a logo…");
  return (
    <>
      <Heading text={t("Picture")} onRemove={area.picture ? () => onPick(null) : undefined} />
      <PopoverItem
        icon={area.picture ? <AreaPicture area={area} size={14} /> : <Icon name="image" size={14} />}
        onClick={() => field.current!.click()}
      >
        {reading ? t("Reading the picture…") : offer}
      </PopoverItem>
      <input
        ref={field}
        type="file"
        hidden
        accept="image/png,image/jpeg,image/webp,image/gif,image/svg+xml"
        aria-label={t("Picture file")}
        onChange={read}
      />
    </>
  );
}
