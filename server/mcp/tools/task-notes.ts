import { z } from "zod";
import { chooseNoteDisplay, displayIdSchema } from "../../device/note-displays.ts";
import type { DisplayInfo, TaskNoteRequest } from "../../domain/types.ts";
import { store } from "../../store/facade.ts";
import { sessionCaller } from "../caller.ts";
import { displayLines, displayTarget } from "../computers.ts";
import { computerField, taskKeyField } from "../fields.ts";
import { taskByKey } from "../lookups.ts";
import { refuse } from "../refusal.ts";
import { defineTool } from "../registry.ts";
import { joined } from "../texts.ts";

export const listTaskNoteDisplays = defineTool({
  name: "list_task_note_displays",
  title: "List displays for task notes",
  description:
    "Displays connected to a computer running Tavrenly: their usable size, note capacity, the display remembered for notes, if any, and recent note delivery results. A remembered display that is disconnected no longer counts as a choice.",
  kind: "read",
  input: { computer: computerField.optional() },
  async handler({ computer }) {
    const { device, snapshot } = await displayTarget(computer);
    const { displays, defaultDisplay } = snapshot;
    const caller = sessionCaller();
    const requests = (await store.listTaskNoteRequests(device.id))
      .filter(({ taskId }) => !caller || taskId === caller.taskId)
      .slice(0, 8);
    const isGone = defaultDisplay && !displays.some(({ id }) => id === defaultDisplay);
    return [
      device.name,
      displayLines(snapshot),
      ...(isGone ? ["The remembered display is disconnected; ask for a new choice."] : []),
      "",
      ...(requests.length > 0 ? ["Recent requests:", ...requests.map(requestLine)] : []),
    ].join("\n");
  },
});

function requestLine({ id, status, expiresAt, note }: TaskNoteRequest): string {
  const isOpen = status === "pending" || status === "dispatched";
  const expired = isOpen && Date.parse(expiresAt) <= Date.now() ? " (expired)" : "";
  return joined([`${id}: ${status}${expired}`, note]);
}

export const showTaskNote = defineTool({
  name: "show_task_note",
  title: "Show a floating task note",
  description:
    "Open one always-on-top, movable window for an existing task on a display of the user's computer, arranged with the other notes there without overlap; one call per task. With several displays and no remembered choice it needs display and remember (true keeps that display for notes on that computer, false uses it for this request only); with a remembered choice or a single display both can be left out. Sessions launched by Tavrenly can show only their own task. It doesn't start an agent or complete a task.",
  kind: "create",
  openWorld: true,
  input: {
    task: taskKeyField,
    computer: computerField.optional(),
    display: displayIdSchema.optional(),
    remember: z.boolean().optional(),
  },
  async handler({ task: key, computer, display, remember }) {
    const task = await taskByKey(key);
    const caller = sessionCaller();
    if (caller && caller.taskId !== task.id) {
      refuse("A launched session may show a note only for its own task.");
    }
    const { device, snapshot } = await displayTarget(computer);
    const displayId = chosen(device.name, snapshot, display, remember);
    const request = await store.createTaskNoteRequest({
      deviceId: device.id,
      taskId: task.id,
      taskCreatedAt: task.createdAt,
      displayId,
      remember: remember === true,
    });
    const remembered = remember ? "; remember this display after it opens" : "";
    return `Queued ${task.key} on ${device.name}, display ${displayId}${remembered}. Request ${request.id}. The desktop app will arrange its notes there. Use list_task_note_displays to check delivery; queued does not yet mean opened. The request expires in two minutes.`;
  },
});

/** A refusal tells the displays too, so that the agent can ask its user. */
function chosen(computer: string, snapshot: DisplayInfo, display?: string, remember?: boolean): string {
  try {
    return chooseNoteDisplay(snapshot, display, remember);
  } catch (failure) {
    refuse([(failure as Error).message, computer, displayLines(snapshot)].join("\n"));
  }
}
