/*
 * Shows and changes the note layout of one screen, in a popover that gives way to the editor of
 * spaces on request. The workspace comes from a hook; one of its screens is picked and handed down
 * to the controls. Their choices come back up as change objects and leave through the hook's send
 * function. The settings aren't copied into state here, so a control shows a new value once the
 * workspace carries it. Local state covers only which screen is shown, which one the notes were
 * last sent to and whether the editor is open.
 */
import { type RefObject, useCallback, useState } from "react";
import type { NoteSettings, NoteWorkspace } from "../../server/domain/types.ts";
import type { NoteLayoutChange } from "../shell/bridge.ts";
import { useTranslation } from "../shell/language.tsx";
import { LAYER, placeMenu, type Size, windowSize } from "../shell/layers.ts";
import { Button, Floating, Segmented } from "../shell/ui.tsx";
import { boxOf, groupName, Line, NotePresets, Select } from "./controls.tsx";
import { inOrder } from "./display-chooser.tsx";
import { ANIMATIONS, ARRANGEMENTS, GROUPS, ORDERS, SIZES } from "./layout-choices.ts";
import { SpacesEditor } from "./spaces-editor.tsx";
import { type NoteScreen, useNoteWorkspace } from "./workspace.ts";

/**
 * The button must be mounted while the popover is placed, because its rectangle is read without a
 * null check.
 */
type Props = { button: RefObject<HTMLElement | null>; onClose: () => void };

const WIDTH = 330;

/** The layout of the task notes on one screen: its settings under their button, and the editor of its spaces. */
export default function NoteLayout({ button, onClose }: Props) {
  const t = useTranslation();
  const { workspace, error, change: send } = useNoteWorkspace();
  const [displayId, setDisplayId] = useState<string>();
  // Set only when a screen is picked from the list. A screen that is merely shown by default is no
  // destination, so changing its settings moves nothing.
  const [destination, setDestination] = useState<string>();
  // Never goes back to false: leaving the editor calls onClose, which ends the popover as well.
  const [editing, setEditing] = useState(false);
  // Missing while the workspace loads, or if it has no screens. The id is then stored during
  // rendering; React renders again at once with equal ids, so this doesn't loop. If the shown
  // screen vanishes, the next candidate takes its place in the same way.
  const screen = workspace && screenOf(workspace, displayId);
  // It stays the same one when notes come and go meanwhile.
  if (screen && screen.id !== displayId) setDisplayId(screen.id);

  function change(wanted: NoteLayoutChange) {
    // Goes out before the move is repeated, since it may be what makes the room. Say the notes
    // were sent to B while the saved screen is still A: a smaller card size for B is sent first,
    // then the move to B again. Once B is the saved screen, only the change is sent.
    send(wanted);
    // The desktop remembers a screen once the notes are there. Where they had no room, this change may have made it.
    if (wanted.displayId === destination && workspace?.defaultDisplay !== destination) moveTo(destination);
  }
  // Uses send directly. Through change, a destination that isn't saved yet would lead back here,
  // and the two would call each other without end.
  function moveTo(id: string) {
    setDisplayId(id);
    setDestination(id);
    send({ displayId: id, move: true });
  }

  const place = useCallback(
    (content: Size) => {
      // The fields of a DOMRect are getters on its prototype, which a spread would not copy;
      // toJSON gives a plain object that can be spread.
      const { left, ...box } = button.current!.getBoundingClientRect().toJSON();
      // Only the left edge is shifted: a button at 500 is passed on as 494, while its other edges
      // stay as measured.
      return placeMenu({ ...box, left: left - 6 }, content, windowSize(), "left", Number.POSITIVE_INFINITY);
    },
    [button],
  );
  // The editor replaces the popover instead of lying above it. It gets the same change function,
  // so its changes can repeat an unfinished move too.
  if (editing && screen) {
    return <SpacesEditor screen={screen} error={error} change={change} onClose={onClose} />;
  }
  // The loading text needs both workspace and error to be missing. An error that comes later
  // stands below the settings, which stay usable.
  return (
    <Floating
      layer={LAYER.popover}
      role="dialog"
      aria-label={t("Task note layout")}
      width={WIDTH}
      place={place}
      follows
      trigger={button}
      onClose={onClose}
      className="px-4 py-3 text-control"
    >
      <h2 className="mb-1 font-medium text-fg">{t("Layout")}</h2>
      {!workspace && !error && <p className="text-mut">{t("Loading…")}</p>}
      {workspace && screen && (
        <Settings
          screens={workspace.displays}
          screen={screen}
          change={change}
          onScreen={moveTo}
          onEdit={() => setEditing(true)}
        />
      )}
      {error && (
        <p role="alert" className="mt-2 text-danger">
          {t.generated(error)}
        </p>
      )}
    </Floating>
  );
}

/**
 * Prefers the chosen screen, then the saved one, then the first with open notes, then the first of
 * all. With nothing chosen or saved, and open counts of 0 and 3, the second screen wins. An empty
 * list gives undefined.
 */
function screenOf({ displays, defaultDisplay }: NoteWorkspace, chosen: string | undefined) {
  // A missing id, or one of a screen that is no longer listed, finds nothing and lets the next
  // candidate have its turn.
  const named = (id: string | null | undefined) => displays.find((display) => display.id === id);
  return (
    named(chosen) ?? named(defaultDisplay) ?? displays.find(({ openCount }) => openCount > 0) ?? displays[0]
  );
}

/**
 * Holds no state of its own. A new arrangement or grouping also sends empty regions, whereas size,
 * order, emphasis and animation leave regions out of their change.
 */
function Settings({
  screens,
  screen,
  change,
  onScreen,
  onEdit,
}: {
  screens: NoteScreen[];
  screen: NoteScreen;
  change: (wanted: NoteLayoutChange) => void;
  /**
   * Moves the notes to that screen as well; it is more than a switch of the view.
   */
  onScreen: (displayId: string) => void;
  onEdit: () => void;
}) {
  const t = useTranslation();
  const { id: displayId, settings } = screen;
  // Sends just the fields that changed, such as { size: "large" }, with the screen they belong to.
  const set = (changed: Partial<NoteSettings>) => change({ displayId, settings: changed });
  // For lists in which only the label needs translating. It returns copies, so the shared
  // constants stay in English, and the type parameter keeps the exact value types for onChange.
  const translated = <Option extends { label: string }>(options: readonly Option[]) =>
    options.map((option) => ({ ...option, label: t(option.label) }));

  return (
    <div className="grid grid-cols-1 gap-1">
      <Select
        caption={t("Screen")}
        label={t("Task note screen")}
        value={displayId}
        options={inOrder(screens).map(({ id, label, primary }, index) => ({
          value: id,
          label: `${index + 1}. ${label}${primary ? ` ${t("(main)")}` : ""}`,
        }))}
        onChange={onScreen}
      />
      <Line caption={t("Card size")}>
        <Segmented
          value={settings.size}
          options={SIZES.map(({ value, label, name, hint }) => ({
            value,
            label: t(label),
            name: t(name),
            hint: hint && t(hint),
          }))}
          onChange={(size) => set({ size })}
        />
      </Line>
      {settings.size === "xs" && (
        <p className="text-caption text-mut">{t("Titles only. Select a title to open the task.")}</p>
      )}
      <p className="text-mut">{t("Arrangement")}</p>
      <div>
        <Segmented
          value={settings.arrangement}
          options={ARRANGEMENTS.map(({ value, label, drawing }) => ({
            value,
            label: (
              <>
                <svg aria-hidden="true" width={14} height={14} fill="currentColor">
                  <path d={drawing} />
                </svg>
                {t(label)}
              </>
            ),
            name: t("Arrange in {0}", [t(label)]),
          }))}
          onChange={(arrangement) => set({ arrangement, regions: {} })}
        />
      </div>
      <div className="my-1 flex gap-2">
        <Button onClick={onEdit}>{t("Arrange spaces")}</Button>
        <Button onClick={() => change({ displayId, rearrange: true })}>{t("Rearrange cards")}</Button>
      </div>
      <GroupChoice value={settings.group} onChange={(group) => set({ group, regions: {} })} />
      {screen.groups.length > 0 && <SpacesPreview screen={screen} onEdit={onEdit} />}
      <Select
        caption={t("Order")}
        label={t("Order task notes")}
        value={settings.order}
        options={translated(ORDERS)}
        onChange={(order) => set({ order })}
      />
      <label className="flex min-h-8 items-center justify-between">
        <span className="text-mut">{t("Emphasize important")}</span>
        <input
          type="checkbox"
          checked={settings.emphasis}
          onChange={(event) => set({ emphasis: event.target.checked })}
        />
      </label>
      <Select
        caption={t("Animation")}
        label={t("Task note animation")}
        value={settings.animation}
        options={translated(ANIMATIONS)}
        onChange={(animation) => set({ animation })}
      />
      <NotePresets screen={screen} change={change} />
      {screen.compact && (
        <p className="text-mut">
          {t("A compact grid keeps all notes on this screen. Use fewer groups to edit spaces.")}
        </p>
      )}
    </div>
  );
}

/**
 * The pressed button and the description follow the value passed in, not the last click. Clicking
 * the group that is already chosen still calls onChange, and so sends empty regions again.
 */
function GroupChoice({
  value: chosen,
  onChange,
}: {
  value: NoteSettings["group"];
  onChange: (group: NoteSettings["group"]) => void;
}) {
  const t = useTranslation();
  return (
    <>
      <p className="text-mut">{t("Group by")}</p>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would draw its own frame */}
      <div role="group" aria-label={t("Group task notes")} className="flex flex-wrap gap-1.5">
        {GROUPS.map(({ value, label }) => (
          <Button
            key={value}
            size="sm"
            className="aria-pressed:bg-sel aria-pressed:text-fg"
            aria-label={t("Group by {0}", [t(label)])}
            aria-pressed={value === chosen}
            onClick={() => onChange(value)}
          >
            {t(label)}
          </Button>
        ))}
      </div>
      <p className="text-caption text-mut">
        {t(GROUPS.find(({ value }) => value === chosen)?.description ?? "")}
      </p>
    </>
  );
}

/**
 * Has the proportions of the real screen, so the groups' fractions fit it directly: x 0.5 with
 * width 0.5 fills the right half. The whole drawing is one button, which is why its parts are
 * spans and none can be clicked on its own.
 */
function SpacesPreview({ screen, onEdit }: { screen: NoteScreen; onEdit: () => void }) {
  const t = useTranslation();
  return (
    <button
      type="button"
      className="relative my-1 block w-full rounded-control border border-line2 bg-panel"
      style={{ aspectRatio: screen.width / screen.height }}
      aria-label={t("Edit arrangement preview")}
      title={t("Edit these spaces")}
      onClick={onEdit}
    >
      {screen.groups.map((group) => (
        <span key={group.key} className="absolute p-0.5" style={boxOf(group)}>
          <span className="flex h-full flex-col items-center justify-center overflow-hidden rounded-mark border border-line2 bg-fill text-tiny text-mut">
            <span className="max-w-full truncate px-1">{groupName(group, t)}</span>
            {group.count}
          </span>
        </span>
      ))}
    </button>
  );
}
