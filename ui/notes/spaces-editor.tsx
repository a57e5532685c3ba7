import { useState } from "react";
import type { NoteRegion } from "../../server/domain/types.ts";
import type { NoteLayoutChange } from "../shell/bridge.ts";
import { Dialog } from "../shell/dialog.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Button } from "../shell/ui.tsx";
import { Canvas, type Item } from "./canvas.tsx";
import { groupName, NotePresets, Select } from "./controls.tsx";
import {
  clamped,
  drawnGroups,
  fillOf,
  isSound,
  previewSpaces,
  SMALLEST_SPACE,
  type SpacePreview,
  smallestCard,
  withSpace,
} from "./space-regions.ts";
import type { NoteScreen } from "./workspace.ts";

type Props = {
  screen: NoteScreen;
  error: string | null;
  change: (wanted: NoteLayoutChange) => void;
  onClose: () => void;
};

/** Draws the spaces of a screen's groups, or the places of single cards, and shows what the desktop will do. */
export function SpacesEditor({ screen, error, change, onClose }: Props) {
  const t = useTranslation();
  const [mode, setMode] = useState<"spaces" | "cards">("spaces");
  const [selected, setSelected] = useState<string | null>(null);
  /** The selected item's region before it is sent. */
  const [pending, setPending] = useState<NoteRegion | null>(null);
  const isSpaces = mode === "spaces";
  const { id: displayId, notes } = screen;
  const groups = drawnGroups(screen);

  const items: Item[] = isSpaces
    ? groups.map((group) => ({ ...group, name: groupName(group, t) }))
    : notes.map((note) => ({ ...note, key: note.ref, name: note.title }));
  const least = isSpaces ? SMALLEST_SPACE : smallestCard(screen);
  const item = items.find(({ key }) => key === selected);
  const region = item && (pending ?? item);
  const spaces = isSpaces ? previewSpaces(screen, withSpace(groups, selected, pending)) : [];
  const faults = spaces.filter((space) => !isSound(space));

  function select(key: string | null) {
    if (key === selected) return;
    setSelected(key);
    setPending(null);
  }
  function commit(key: string, next: NoteRegion) {
    if (!isSpaces) {
      change({ displayId, ref: key, bounds: next });
    } else {
      const regions = withSpace(groups, key, next);
      // It stays as drawn, with what is wrong, until it fits.
      if (!previewSpaces(screen, regions).every(isSound)) return setPending(next);
      change({ displayId, settings: { regions: { ...screen.settings.regions, ...regions } } });
    }
    setPending(null);
  }
  function rearrange() {
    setPending(null);
    change({ displayId, rearrange: true });
  }

  return (
    <Dialog
      label={t("Arrange task spaces")}
      width={900}
      onClose={onClose}
      className="top-14 max-h-[calc(100vh-72px)]"
    >
      <div className="flex items-center gap-2 px-5 pt-3">
        <h2 className="min-w-0 flex-1 truncate font-medium text-fg text-view">
          {t("Arrange spaces ·")} {screen.label}
        </h2>
        <Button autoFocus onClick={onClose}>
          {t("Done")}
        </Button>
      </div>
      <div className="flex min-h-0 flex-col gap-2 overflow-y-auto px-5 pt-2 pb-4 text-control [scrollbar-gutter:stable] *:flex-none">
        <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
          <Select
            caption={t("Edit")}
            label={t("Edit spaces or cards")}
            value={mode}
            options={[
              { value: "spaces", label: t("Spaces") },
              { value: "cards", label: t("Cards") },
            ]}
            onChange={(next) => {
              setMode(next);
              select(null);
            }}
          />
          <span className="flex-1 text-mut">
            {t("Drag anywhere inside to move. Resize from any edge or corner.")}
          </span>
          <Button onClick={rearrange}>{t("Rearrange cards")}</Button>
        </div>

        <Canvas
          screen={screen}
          items={items}
          isSpaces={isSpaces}
          spaces={spaces}
          selected={selected}
          pending={pending}
          least={least}
          onSelect={select}
          onDraw={setPending}
          onCommit={commit}
        />

        {item && region && (
          <RegionFields
            key={item.key}
            region={region}
            onType={(next) => setPending(clamped(next, least))}
            onLeave={() => pending && commit(item.key, pending)}
          />
        )}
        {isSpaces && item && (
          <SpaceSettings
            screen={screen}
            space={spaces.find(({ key }) => key === item.key)!}
            change={change}
          />
        )}
        {faults.length > 0 && (
          <div role="status" className="text-danger">
            {faults.map((space) => (
              <p key={space.key}>
                {groupName(space, t)}:{" "}
                {space.isOverlapping
                  ? t("Overlaps another space.")
                  : t("{0} cards need more room. Enlarge this space or choose smaller cards.", [
                      space.count - space.preview.capacity,
                    ])}
              </p>
            ))}
            <p className="text-mut">{t("Preview only. Changes apply when every space fits.")}</p>
          </div>
        )}
        {item && (
          <p className="text-caption text-mut">
            {t("Arrow keys move the selected item. Shift + arrow keys resize it.")}
          </p>
        )}
        <NotePresets
          screen={screen}
          change={change}
          canSave={faults.length === 0}
          onApply={() => setPending(null)}
        />
        {error && (
          <p role="alert" className="text-danger">
            {t.generated(error)}
          </p>
        )}
      </div>
      <div className="dialog-foot">
        <span className="flex-1 text-caption text-mut">
          {t("Saved for this account and display on this computer. Cards rearrange when tasks change.")}
        </span>
        <Button
          onClick={() => {
            setPending(null);
            change({ displayId, settings: { regions: {}, fills: {} } });
          }}
        >
          {t("Reset spaces")}
        </Button>
      </div>
    </Dialog>
  );
}

const SIDES = [
  ["x", "Left"],
  ["y", "Top"],
  ["width", "Width"],
  ["height", "Height"],
] as const;

function RegionFields({
  region,
  onType,
  onLeave,
}: {
  region: NoteRegion;
  onType: (region: NoteRegion) => void;
  onLeave: () => void;
}) {
  const t = useTranslation();
  /** While it is typed a number may pass through others: "5" on the way to "50". */
  const [typed, setTyped] = useState<{ side: string; text: string } | null>(null);

  function type(side: keyof NoteRegion, text: string) {
    setTyped({ side, text });
    if (text !== "") onType({ ...region, [side]: Number(text) / 100 });
  }
  function leave() {
    setTyped(null);
    onLeave();
  }
  return (
    <div className="flex flex-wrap gap-3">
      {SIDES.map(([side, label]) => (
        <label key={side} className="flex items-center gap-2 text-mut">
          {t(label)}
          <input
            type="number"
            className="field w-16 text-fg2"
            aria-label={t("{0} percent", [t(label)])}
            min={0}
            max={100}
            value={typed?.side === side ? typed.text : Math.round(region[side] * 100)}
            onChange={(event) => type(side, event.target.value)}
            onBlur={leave}
            onKeyDown={(event) => event.key === "Enter" && leave()}
          />
          %
        </label>
      ))}
    </div>
  );
}

const CORNERS = [
  { value: "auto", label: "Screen edge (automatic)" },
  { value: "top-left", label: "Top left" },
  { value: "top-right", label: "Top right" },
  { value: "bottom-left", label: "Bottom left" },
  { value: "bottom-right", label: "Bottom right" },
] as const;

const DIRECTIONS = [
  { value: "horizontal", label: "Across, then down / up" },
  { value: "vertical", label: "Down / up, then across" },
] as const;

function SpaceSettings({
  screen,
  space,
  change,
}: Pick<Props, "screen" | "change"> & { space: SpacePreview }) {
  const t = useTranslation();
  const { key, count, preview } = space;
  const { cards, capacity, gap, clearance } = preview;
  const fill = fillOf(screen, key);
  const set = (changed: Partial<typeof fill>) =>
    change({
      displayId: screen.id,
      settings: { fills: { ...screen.settings.fills, [key]: { ...fill, ...changed } } },
    });
  const translated = <Option extends { label: string }>(options: readonly Option[]) =>
    options.map((option) => ({ ...option, label: t(option.label) }));
  return (
    <>
      <div className="text-mut">
        <p>
          {t("{0} cards · room for {1}", [count, capacity])}
          {cards[0] && ` · ${t("{0} × {1} px cards · {2} px gaps", [cards[0].width, cards[0].height, gap])}`}
        </p>
        {clearance && (
          <p>
            {t(
              "Free to edges: left {0}, top {1}, right {2}, bottom {3} px",
              [clearance.left, clearance.top, clearance.right, clearance.bottom].map(Math.round),
            )}
          </p>
        )}
      </div>
      <div className="flex flex-wrap gap-x-6">
        <Select
          caption={t("Start from")}
          label={t("Space starting corner")}
          value={fill.corner}
          options={translated(CORNERS)}
          onChange={(corner) => set({ corner })}
        />
        <Select
          caption={t("Fill")}
          label={t("Space fill direction")}
          value={fill.axis}
          options={translated(DIRECTIONS)}
          onChange={(axis) => set({ axis })}
        />
      </div>
    </>
  );
}
