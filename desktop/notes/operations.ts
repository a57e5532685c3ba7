import { recordOf, recordsOf } from "../../server/domain/json.ts";
import { noteMinimum } from "../../server/domain/note-layout.ts";
import {
  layoutSettings,
  noteGroups,
  pixelRegion,
  refOf,
  validRegion,
  workspaceLayout,
} from "../../server/domain/note-workspace.ts";
import type { NoteWorkspace } from "../../server/domain/types.ts";
import type { Laid } from "../../ui/shell/bridge.ts";
import type { Desktop } from "../state.ts";
import { noteDisplays } from "./displays.ts";
import { rememberDisplay, saveLayout, settingsOf, storedPresets } from "./layouts.ts";
import {
  arrange,
  displayWith,
  isReadable,
  isStill,
  notesOf,
  notesOn,
  planFor,
  publishStyle,
  putAt,
  regionOf,
  rememberPosition,
} from "./places.ts";
import { isScope, tellPlanner } from "./windows.ts";

// What the planner's layout controls see and change. A refused change leaves everything as it was.

const LONGEST_NAME = 60;
const MOST_PRESETS = 20;

const refused = (error: string): Laid => ({ ok: false, error });

/** How the account's notes stand on every display. */
export function workspace(desktop: Desktop, scope: string): NoteWorkspace {
  const { displays, defaultDisplay } = noteDisplays(desktop, scope);
  return {
    scope,
    defaultDisplay,
    displays: displays.map((info) => {
      const display = displayWith(desktop, info.id)!;
      const notes = notesOn(desktop, scope, info.id);
      const settings = settingsOf(desktop, scope, info.id);
      const plan = planFor(display.workArea, notes, settings);
      return {
        ...info,
        settings,
        presets: presetsOf(desktop, scope, info.id),
        groups: plan?.groups ?? [],
        compact: plan?.compact ?? false,
        notes: noteGroups(notes, settings).flatMap(({ key, notes: some }) =>
          some.map((note) => ({
            ref: refOf(note),
            groupKey: key,
            title: note.meta?.title || /* not translated */ `Task ${note.id}`,
            ...regionOf(note, display),
          })),
        ),
      };
    }),
  };
}

function presetsOf(desktop: Desktop, scope: string, displayId: string) {
  return recordsOf(storedPresets(desktop, scope, displayId))
    .flatMap(({ name, settings }) =>
      typeof name === "string" && name.length <= LONGEST_NAME
        ? [{ name, settings: layoutSettings(settings) }]
        : [],
    )
    .slice(0, MOST_PRESETS);
}

const RESETS = ["size", "group", "order", "regions", "arrangement", "fills"];

/** Changes how the notes of a display look and where they go, as the planner's layout controls ask. */
export function configure(desktop: Desktop, scope: string, input: Record<string, unknown>): Laid {
  const display = displayWith(desktop, input.displayId);
  if (!display || !isScope(scope)) return refused("That display is no longer connected.");
  const displayId = String(display.id);
  const current = settingsOf(desktop, scope, displayId);
  let given = recordOf(input.settings) ?? {};
  let rearrange = input.rearrange === true;

  if (input.preset !== undefined) {
    const { action, name: typed } = recordOf(input.preset) ?? {};
    const name = typeof typed === "string" ? typed.trim() : "";
    const isName = name !== "" && (typed as string).length <= LONGEST_NAME && !/\p{Cc}/u.test(name);
    if (!isName || !["save", "load", "delete"].includes(action as string)) {
      return refused("Enter a preset name of up to 60 characters.");
    }
    const presets = presetsOf(desktop, scope, displayId);
    const preset = presets.find((one) => one.name === name);
    if (action !== "load") {
      if (action === "save" && !preset && presets.length >= MOST_PRESETS) {
        return refused("Delete a preset before saving another (up to 20).");
      }
      const others = presets.filter((one) => one !== preset);
      const saved = action === "save" ? [{ name, settings: current }] : [];
      saveLayout(desktop, scope, displayId, { presets: [...others, ...saved] });
      return { ok: true, workspace: workspace(desktop, scope) };
    }
    if (!preset) return refused("That preset no longer exists.");
    given = preset.settings;
    rearrange = true;
  }

  const settings = layoutSettings({ ...current, ...given });
  const moves = input.move === true;
  const affected = moves ? notesOf(desktop, scope) : notesOn(desktop, scope, displayId);
  if (!workspaceLayout(display.workArea, affected, settings)) {
    return refused("The spaces overlap or are too small for these cards. Enlarge them or reset the spaces.");
  }

  const resets = rearrange || RESETS.some((name) => name in given);
  saveLayout(desktop, scope, displayId, { ...settings, ...(resets && { positions: {} }) });
  if (moves) {
    for (const note of affected) note.displayId = displayId;
    rememberDisplay(desktop, scope, displayId);
  }
  if (resets || moves) arrange(desktop, scope, displayId, { animated: true, restore: !resets });
  else for (const note of affected) publishStyle(desktop, note);
  tellPlanner(desktop);
  return { ok: true, workspace: workspace(desktop, scope) };
}

/** Puts a note where the user dragged it in the planner. */
export function moveNote(desktop: Desktop, scope: string, input: Record<string, unknown>): Laid {
  const { displayId, ref, bounds: region } = input;
  const display = displayWith(desktop, displayId);
  const note = display && notesOn(desktop, scope, String(display.id)).find((one) => refOf(one) === ref);
  if (!note || !validRegion(region)) return refused("This note is no longer on that display.");
  const settings = settingsOf(desktop, scope, String(display.id));
  const bounds = pixelRegion(display.workArea, region);
  if (!isReadable(bounds, settings)) {
    const { width, height } = noteMinimum(settings.size);
    return refused(`Cards need at least ${width} × ${height} pixels.`);
  }
  putAt(desktop, note, bounds, { immediate: isStill(desktop, note), size: settings.size });
  rememberPosition(desktop, note);
  return { ok: true, workspace: workspace(desktop, scope) };
}
