import { useEffect, useState } from "react";
import type { NoteWorkspace } from "../../server/domain/types.ts";
import { desktop, type Laid, type NoteLayoutChange } from "../shell/bridge.ts";

/** One screen and the notes on it. */
export type NoteScreen = NoteWorkspace["displays"][number];

type Shown = { workspace: NoteWorkspace | null; error: string | null };

const EVERY = 2_000;

/** How the notes are laid out, and what changes that. For as long as something shows it. */
export function useNoteWorkspace() {
  const [shown, setShown] = useState<Shown>({ workspace: null, error: null });
  const [{ read, change }] = useState(() => connect(setShown));
  useEffect(() => {
    read();
    const timer = setInterval(read, EVERY);
    return () => clearInterval(timer);
  }, [read]);
  return { ...shown, change };
}

/** A call that fails counts as one without an answer. */
async function answerTo(call: () => Promise<Laid | null> | undefined): Promise<Laid | null> {
  try {
    return (await call()) ?? null;
  } catch {
    return null;
  }
}

function connect(show: (next: (shown: Shown) => Shown) => void) {
  /** Changes begun so far: what was asked before the newest one is out of date. */
  let begun = 0;
  let unanswered = 0;
  let last = Promise.resolve();

  async function readNow() {
    const before = begun;
    const answer = await answerTo(() => desktop()?.taskNoteLayout?.());
    if (begun !== before) return;
    show(({ workspace, error }) =>
      answer?.workspace
        ? { workspace: answer.workspace, error: workspace && error }
        : { workspace, error: workspace ? error : "Couldn't load the layout. Try again." },
    );
  }

  async function send(wanted: NoteLayoutChange, number: number) {
    const answer = await answerTo(() => desktop()?.setTaskNoteLayout?.(wanted));
    unanswered--;
    if (begun !== number) return;
    if (answer?.ok && answer.workspace) return show(() => ({ workspace: answer.workspace!, error: null }));
    show((shown) => ({ ...shown, error: answer?.error || "Couldn't update the layout. Try again." }));
    await readNow();
  }

  return {
    async read() {
      if (unanswered === 0) await readNow();
    },
    /** Shows at once, and reaches the desktop after every earlier one. */
    change(wanted: NoteLayoutChange) {
      begun++;
      unanswered++;
      const number = begun;
      show(({ workspace }) => ({ workspace: workspace && changed(workspace, wanted), error: null }));
      last = last.then(() => send(wanted, number));
    },
  };
}

/** The workspace as it will most likely be. */
function changed(workspace: NoteWorkspace, wanted: NoteLayoutChange): NoteWorkspace {
  const displays = workspace.displays.map((display) => {
    if (display.id !== wanted.displayId) return display;
    if ("ref" in wanted) {
      const { ref, bounds } = wanted;
      return {
        ...display,
        notes: display.notes.map((note) => (note.ref === ref ? { ...note, ...bounds } : note)),
      };
    }
    const { settings = {} } = wanted;
    return {
      ...display,
      settings: { ...display.settings, ...settings },
      groups: display.groups.map((group) => ({ ...group, ...settings.regions?.[group.key] })),
    };
  });
  return { ...workspace, displays };
}
