import { recordOf, recordsOf } from "../../server/domain/json.ts";
import { strings } from "../../server/domain/text.ts";
import { postJson } from "../http.ts";
import type { Desktop } from "../state.ts";
import { desktopText } from "../texts.ts";
import { noteDisplays } from "./displays.ts";
import { keepScope, type NoteResult, noteTasks, showNote, updateVersions } from "./windows.ts";

/** An answer may list more: those expire. */
const MOST_REQUESTS = 24;

/**
 * Gives the function that talks with the server about an account's notes: it brings the notes that agents asked for
 * and the versions of those that are open, and takes the displays and what came of each request.
 */
export function createNotesExchange(desktop: Desktop) {
  let last: string | null = null;
  /** By request, until the server has them. */
  const results = new Map<string, NoteResult>();

  /** Null when the round ends here. */
  async function exchange(scope: string, receive: boolean): Promise<Record<string, unknown> | null> {
    const answer = recordOf(
      await postJson(desktop, "/api/desktop/task-notes", {
        ...{ scope, receive, displays: noteDisplays(desktop, scope) },
        notes: receive ? noteTasks(desktop, scope) : [],
        results: [...results].map(([id, result]) => ({ id, ...result })),
      }),
    );
    if (!answer) return null;
    for (const id of strings(answer.acknowledged)) results.delete(id);
    if (answer.scope !== scope) {
      keepScope(desktop, typeof answer.scope === "string" ? answer.scope : null);
      results.clear();
      return null;
    }
    updateVersions(desktop, scope, recordsOf(answer.versions));
    return answer;
  }

  return async function syncTaskNotes(scope: string | null): Promise<void> {
    if (scope !== last) results.clear();
    last = scope;
    if (scope === null) return;
    const answer = await exchange(scope, true);
    if (!answer) return;
    for (const request of recordsOf(answer.requests, MOST_REQUESTS)) {
      const { id, taskId, taskCreatedAt, displayId, remember, expiresAt } = request;
      if (typeof id !== "string" || results.has(id)) continue;
      const isInTime = Date.parse(String(expiresAt)) > Date.now();
      const task = { id: taskId, createdAt: taskCreatedAt };
      results.set(
        id,
        isInTime
          ? showNote(desktop, task, scope, displayId, remember)
          : {
              status: "failed",
              note: desktopText("The request expired before the note could open.", desktop.language),
            },
      );
    }
    if (results.size > 0) await exchange(scope, false);
  };
}
