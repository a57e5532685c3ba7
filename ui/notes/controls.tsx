/*
 * Draws captioned rows, dropdowns and a collapsible section of saved presets for the note layout.
 * The layout itself isn't kept here: values come in as props, and choices go out through
 * callbacks. For presets that is a NoteLayoutChange with the screen's id and a load, delete or
 * save action, while the list shown is the one in the screen passed in. Two small helpers serve
 * the drawings: one picks a group's heading, the other turns a region's fractions into CSS
 * percentages, so x 0.25 gives left 25%.
 */
import { type FormEvent, type ReactNode, useState } from "react";
import type { Translator } from "../../server/domain/translate.ts";
import type { NoteRegion } from "../../server/domain/types.ts";
import type { NoteLayoutChange } from "../shell/bridge.ts";
import { Icon } from "../shell/icons.tsx";
import { useUnsentTexts } from "../shell/kept-fields.ts";
import { useTranslation } from "../shell/language.tsx";
import { Button } from "../shell/ui.tsx";
import type { NoteScreen } from "./workspace.ts";

/* What the layout's popover and the editor of its spaces share. */

/** Projects and areas have their own names. */
export const groupName = ({ key, name }: NoteScreen["groups"][number], t: Translator) =>
  /^(project|area):(?!none$)/.test(key) ? name : t(name);

/** Where a region lies in a drawing of its screen. */
export const boxOf = ({ x, y, width, height }: NoteRegion) => ({
  left: `${100 * x}%`,
  top: `${100 * y}%`,
  width: `${100 * width}%`,
  height: `${100 * height}%`,
});

/** What is chosen from a list, beside its name. */
export function Select<Value extends string>({
  caption,
  label,
  value,
  options,
  onChange,
}: {
  caption: string;
  /** Its accessible name. */
  label: string;
  /**
   * Must equal one of the options' values, or the select has nothing matching to show.
   */
  value: Value;
  /**
   * The values double as React keys, so they must be distinct. The cast in the change handler
   * relies on them too: the browser can only hand back a value from this list.
   */
  options: readonly { value: Value; label: string }[];
  onChange: (value: Value) => void;
}) {
  return (
    <Line caption={caption}>
      <select
        className="field h-8 max-w-[166px] text-caption"
        aria-label={label}
        value={value}
        onChange={(event) => onChange(event.target.value as Value)}
      >
        {options.map((option) => (
          <option key={option.value} value={option.value}>
            {option.label}
          </option>
        ))}
      </select>
    </Line>
  );
}

/**
 * The caption is a plain span, not a label tied to the control, so the children must bring their
 * own accessible name, as Select does.
 */
export function Line({ caption, children }: { caption: string; children: ReactNode }) {
  return (
    <div className="flex min-h-8 items-center justify-between gap-3">
      <span className="flex-none text-mut">{caption}</span>
      {children}
    </div>
  );
}

type PresetProps = {
  screen: NoteScreen;
  change: (wanted: NoteLayoutChange) => void;
  /**
   * Turns off saving only; loading and deleting stay possible.
   */
  canSave?: boolean;
  /** Called before one is applied. */
  onApply?: () => void;
};

export function NotePresets({ screen, change, canSave = true, onApply }: PresetProps) {
  const t = useTranslation();
  const { id: displayId, presets } = screen;
  const [chosen, setChosen] = useState("");
  // A press beside the popover closes it, but the name waits there.
  const [[name = ""], write] = useUnsentTexts(["new notes preset"]);
  // Looked up on each render: once a preset has left the list, the select falls back to its
  // placeholder and both buttons go, even if its name is still held in chosen.
  const isThere = presets.some((preset) => preset.name === chosen);

  function apply() {
    onApply?.();
    change({ displayId, preset: { action: "load", name: chosen } });
  }
  function remove() {
    change({ displayId, preset: { action: "delete", name: chosen } });
    // Hides the two buttons at once, without waiting for a list that lacks the preset.
    setChosen("");
  }
  function save(event: FormEvent) {
    event.preventDefault();
    // The same condition disables the button. A name of spaces sends nothing, and " Work " is
    // saved as "Work".
    if (!canSave || !name.trim()) return;
    change({ displayId, preset: { action: "save", name: name.trim() } });
    write(0, "");
  }
  return (
    <details className="group">
      <summary className="flex h-8 items-center gap-1 text-mut hover:text-fg2">
        <Icon name="chevronRight" size={14} className="group-open:rotate-90" />
        {t("Saved presets")}
        {presets.length > 0 && ` · ${presets.length}`}
      </summary>
      <div className="grid gap-2">
        <Select
          caption={t("Preset")}
          label={t("Saved layout preset")}
          value={isThere ? chosen : ""}
          options={[
            { value: "", label: t("Choose a preset…") },
            ...presets.map((preset) => ({ value: preset.name, label: preset.name })),
          ]}
          onChange={setChosen}
        />
        {isThere && (
          <div className="flex justify-end gap-2">
            <Button size="sm" onClick={apply}>
              {t("Apply preset")}
            </Button>
            <Button size="sm" variant="ghost" onClick={remove}>
              {t("Delete preset")}
            </Button>
          </div>
        )}
        <form className="flex gap-2" onSubmit={save}>
          <input
            className="field"
            aria-label={t("Preset name")}
            placeholder={t("Preset name")}
            maxLength={60}
            value={name}
            onChange={(event) => write(0, event.target.value)}
          />
          <Button type="submit" disabled={!canSave || !name.trim()}>
            {t("Save preset")}
          </Button>
        </form>
        <p className="text-caption text-mut2">{t("Saves size, grouping, spaces, order and animation.")}</p>
      </div>
    </details>
  );
}
