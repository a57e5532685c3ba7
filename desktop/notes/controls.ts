import { matches, recordOf, recordsOf } from "../../server/domain/json.ts";
import type { Answer, NotesState } from "../../ui/shell/bridge.ts";
import { getJson, ORIGIN } from "../http.ts";
import { isPlanner, showWindow } from "../main-window.ts";
import type { Message } from "../shell.ts";
import type { Desktop } from "../state.ts";
import { desktopText } from "../texts.ts";
import { createTaskNoteOpener, readTaskNoteScope } from "./opener.ts";
import { configure, moveNote, workspace } from "./operations.ts";
import { closeNote, hearReport, hideAll, keepScope, notesState, speakingNote, toggleAll } from "./windows.ts";

/** The pages to which a note leads: its task's list, with the task open. */
const PLANNER_PAGE = /^(?:\/today|\/inbox|\/project\/[\w-]+|\/area\/[\w-]+\/todos)(?:\?task=[A-Z\d]+-\d+)?$/;

/** Hears what the planner and the notes themselves ask for. */
export function registerTaskNoteControls(desktop: Desktop): void {
  const { ipcMain } = desktop.shell;
  const opener = createTaskNoteOpener(desktop);
  let isOpening = false;

  ipcMain.handle("tavrenly:float-task", (event, id, scope, createdAt) =>
    opener.open(event, [{ id, createdAt }], scope),
  );
  ipcMain.handle("tavrenly:choose-task-note-display", (event, requestId, answer) =>
    opener.choose(event, requestId, answer),
  );
  ipcMain.handle("tavrenly:task-notes-state", (event) =>
    isPlanner(desktop, event) ? notesState(desktop) : null,
  );
  ipcMain.handle("tavrenly:toggle-task-notes", (event) => toggle(event));

  async function toggle(event: Message): Promise<(NotesState & Partial<Answer>) | null> {
    if (!isPlanner(desktop, event)) return null;
    if (notesState(desktop).visible) return hideAll(desktop);
    const scope = await readTaskNoteScope(desktop);
    if (scope === undefined || !isPlanner(desktop, event)) return null;
    keepScope(desktop, scope);
    if (scope === null || notesState(desktop).count > 0) return toggleAll(desktop);
    if (isOpening) return null;
    isOpening = true;
    try {
      const answer = await openNotes(event, scope);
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
    if (!scope || !isPlanner(desktop, event)) return null;
    keepScope(desktop, scope);
    return scope;
  }

  ipcMain.handle("tavrenly:task-note-layout", async (event) => {
    const scope = await layoutScope(event);
    return scope && { ok: true, workspace: workspace(desktop, scope) };
  });
  ipcMain.handle("tavrenly:set-task-note-layout", async (event, change) => {
    const scope = await layoutScope(event);
    if (!scope) return null;
    const input = recordOf(change);
    if (!input || JSON.stringify(input).length > 32_000) return { ok: false, error: "Invalid layout." };
    return "ref" in input ? moveNote(desktop, scope, input) : configure(desktop, scope, input);
  });

  ipcMain.on("tavrenly:task-note-metadata", (event, report) => {
    const note = speakingNote(desktop, event);
    if (note) hearReport(desktop, note, report);
  });
  ipcMain.handle("tavrenly:close-task-note", (event) => {
    const note = speakingNote(desktop, event);
    if (note) closeNote(desktop, note);
    return note !== undefined;
  });
  ipcMain.handle("tavrenly:show-floating-task", (event, page) => {
    if (!speakingNote(desktop, event) || !matches(page, PLANNER_PAGE)) return false;
    showWindow(desktop, ORIGIN + page);
    return true;
  });
}
