/*
 * Answers what pages ask of the desktop shell about floating task notes. Showing all notes,
 * reading their state and changing their layout are granted only to the planner's page, while
 * closing a note or going to its task is granted only to a window that speakingNote finds. Before
 * toggling notes into view or touching a layout, the account is read from the server and kept with
 * keepScope, so that the steps after it work with that account and not with one that the page
 * names.
 */
import { matches, recordOf, recordsOf } from "../../server/domain/json.ts";
import type { Answer, NotesState } from "../../ui/shell/bridge.ts";
import { answer, hear } from "../channels.ts";
import { getJson, ORIGIN } from "../http.ts";
import { isPlanner, showWindow } from "../main-window.ts";
import type { Message } from "../shell.ts";
import type { Desktop } from "../state.ts";
import { desktopText } from "../texts.ts";
import { hearReport } from "./note-window.ts";
import { createTaskNoteOpener, readTaskNoteScope } from "./opener.ts";
import { configure, moveNote, workspace } from "./operations.ts";
import { closeNote, hideAll, keepScope, notesState, speakingNote, toggleAll } from "./windows.ts";

/** The pages to which a note leads: its task's list, with the task open. */
const PLANNER_PAGE = /^(?:\/today|\/inbox|\/project\/[\w-]+|\/area\/[\w-]+\/todos)(?:\?task=[A-Z\d]+-\d+)?$/;

/** Hears what the planner and the notes themselves ask for. */
export function registerTaskNoteControls(desktop: Desktop): void {
  const { shell } = desktop;
  const opener = createTaskNoteOpener(desktop);
  let isOpening = false;

  answer(shell, "floatTask", (event, id, scope, createdAt) => opener.open(event, [{ id, createdAt }], scope));
  answer(shell, "chooseTaskNoteDisplay", (event, requestId, answer) =>
    opener.choose(event, requestId, answer),
  );
  answer(shell, "taskNotesState", (event) => (isPlanner(desktop, event) ? notesState(desktop) : null));
  answer(shell, "toggleTaskNotes", (event) => toggle(event));

  async function toggle(event: Message): Promise<(NotesState & Partial<Answer>) | null> {
    if (!isPlanner(desktop, event)) return null;
    // Hiding needs nothing from the server, so it comes before the scope is read.
    if (notesState(desktop).visible) return hideAll(desktop);
    const scope = await readTaskNoteScope(desktop);
    // Undefined ends the request, but null goes on: it is kept as the scope and leads to
    // toggleAll. The sender is checked again because its page may have changed during the wait.
    if (scope === undefined || !isPlanner(desktop, event)) return null;
    keepScope(desktop, scope);
    if (scope === null || notesState(desktop).count > 0) return toggleAll(desktop);
    // No await stands between this check and the assignment, so a second toggle during the loading
    // gets null instead of opening the tasks twice. The finally block frees it after a failure
    // too.
    if (isOpening) return null;
    isOpening = true;
    try {
      const answer = await openNotes(event, scope);
      // The state is read after the opening, so it counts the new notes. When the opener gives
      // false, the error takes its place.
      return {
        ...notesState(desktop),
        ...(answer || { ok: false, error: "Couldn't open notes. Try again when Tavrenly is ready." }),
      };
    } finally {
      isOpening = false;
    }
  }

  /** Opens every task that is to be done. */
  async function openNotes(event: Message, scope: string): Promise<false | Answer> {
    const answer = recordOf(await getJson(desktop, "/api/desktop/task-notes", 10_000));
    // The account may have changed since its scope was read. Without the comparison, one account's
    // tasks would open under the scope of another. An answer that is no record fails here too.
    if (answer?.scope !== scope || !Array.isArray(answer.tasks)) {
      return { ok: false, error: desktopText("Couldn't load your tasks. Try again.", desktop.language) };
    }
    const tasks = recordsOf(answer.tasks).map(({ id, createdAt }) => ({ id, createdAt }));
    if (tasks.length === 0) {
      return { ok: true, message: desktopText("You have no open tasks to show.", desktop.language) };
    }
    return opener.open(event, tasks, scope);
  }

  /** The account that the server shows: the page isn't asked. */
  async function layoutScope(event: Message): Promise<string | null> {
    if (!isPlanner(desktop, event)) return null;
    const scope = await readTaskNoteScope(desktop);
    // Unlike toggle, this ends on null as well: a layout belongs to an account.
    if (!scope || !isPlanner(desktop, event)) return null;
    keepScope(desktop, scope);
    return scope;
  }

  answer(shell, "taskNoteLayout", async (event) => {
    const scope = await layoutScope(event);
    return scope ? { ok: true, workspace: workspace(desktop, scope) } : null;
  });
  answer(shell, "setTaskNoteLayout", async (event, change) => {
    const scope = await layoutScope(event);
    if (!scope) return null;
    const input = recordOf(change);
    if (!input || JSON.stringify(input).length > 32_000) return { ok: false, error: "Invalid layout." };
    // The presence of the key decides, whatever its value: with "ref" the change is about one
    // note, without it about the display's layout.
    return "ref" in input ? moveNote(desktop, scope, input) : configure(desktop, scope, input);
  });

  hear(shell, "reportTaskNote", (event, report) => {
    const note = speakingNote(desktop, event);
    if (note) hearReport(desktop, note, report);
  });
  answer(shell, "closeTaskNote", (event) => {
    const note = speakingNote(desktop, event);
    if (note) closeNote(desktop, note);
    return note !== undefined;
  });
  answer(shell, "showFloatingTask", (event, page) => {
    // The pattern covers the whole text and wants a leading slash, so what is joined to ORIGIN
    // stays a path: "/today?task=AB-12" passes, "/today/x" doesn't.
    if (!speakingNote(desktop, event) || !matches(page, PLANNER_PAGE)) return false;
    showWindow(desktop, ORIGIN + page);
    return true;
  });
}
