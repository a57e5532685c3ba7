/* not translated */
import { z } from "zod";
import { activeDevice, authState } from "../../account/connection.ts";
import { floatingTaskScope } from "../../account/scope.ts";
import { noteDisplaysSchema, publishNoteDisplays } from "../../device/note-displays.ts";
import { isOpenTask } from "../../domain/counts.ts";
import type { DisplayInfo, TaskNoteRequest } from "../../domain/types.ts";
import { processWide } from "../../process/process-wide.ts";
import { store } from "../../store/facade.ts";
import { type NoteTask, noteVersions } from "./snapshot.ts";

/** What the desktop app tells every few seconds. */
export const exchangeSchema = z.object({
  /** The plan whose notes it shows. */
  scope: z.string().max(36),
  displays: noteDisplaysSchema,
  /** False when it only delivers results. */
  receive: z.boolean().default(true),
  /** Those that are open. */
  notes: z
    .array(z.object({ id: z.int().min(1), createdAt: z.string().max(40) }))
    .max(200)
    .default([]),
  /** How requests went, until they are acknowledged. */
  results: z
    .array(z.object({ id: z.uuid(), status: z.enum(["opened", "failed"]), note: z.string().max(500) }))
    .max(40),
});

type Exchange = z.infer<typeof exchangeSchema>;

type Answer = {
  scope: string | null;
  /** The notes to open. Each is handed out once. */
  requests: TaskNoteRequest[];
  /** The results that needn't be sent again. */
  acknowledged: string[];
  /** Of the open notes, in their order. */
  versions?: (NoteTask & { version: string })[];
};

export const noteScope = async () => floatingTaskScope(await authState());

/** Every open task, for the user who wants to see them all as notes. */
export async function openTasks(): Promise<NoteTask[]> {
  const tasks = await store.listTasks();
  return tasks.filter(isOpenTask).map(({ id, createdAt }) => ({ id, createdAt }));
}

/** Takes what the desktop app tells, and gives it the notes to open and how the open ones' tasks stand. */
export async function exchangeNotes({
  displays,
  receive,
  notes,
  results,
  ...told
}: Exchange): Promise<Answer> {
  const scope = await noteScope();
  if (scope === null || scope !== told.scope) return { scope, requests: [], acknowledged: [] };

  const now = new Date().toISOString();
  const current = { ...displays, updatedAt: now };
  publishNoteDisplays(scope, current);
  const deviceId = scope === "local" ? "" : (await activeDevice()).deviceId;
  const acknowledged: string[] = [];
  let requests: TaskNoteRequest[] = [];
  // An account may not know this computer yet.
  if (deviceId !== null) {
    await saveDisplays(scope, deviceId, current);
    const listed = await store.listTaskNoteRequests(deviceId);
    for (const { id, status, note } of results) {
      if (listed.some((request) => request.id === id && request.status === "dispatched")) {
        await store.settleTaskNoteRequest(id, "dispatched", status, note);
      }
      acknowledged.push(id);
    }
    if (receive) {
      requests = await handOut(
        listed.reverse().filter(({ id }) => !acknowledged.includes(id)),
        now,
      );
    }
  }
  const versions = await noteVersions(scope, notes);
  return {
    scope,
    requests,
    acknowledged,
    versions: notes.map((note, index) => ({ ...note, version: versions[index]! })),
  };
}

const TOO_LATE = "The desktop app did not open this note in time. Ask again if it is still needed.";

/** The requests that this desktop app is to open now, of those listed oldest first. Agents read the others' notes. */
async function handOut(listed: readonly TaskNoteRequest[], now: string): Promise<TaskNoteRequest[]> {
  const handed: TaskNoteRequest[] = [];
  for (const request of listed) {
    const { id, status, expiresAt, taskId, taskCreatedAt } = request;
    if (status !== "pending" && status !== "dispatched") continue;
    if (Date.parse(expiresAt) <= Date.parse(now)) {
      await store.settleTaskNoteRequest(id, status, "expired", TOO_LATE);
    } else if (status === "pending") {
      const task = await store.getTask(taskId);
      if (task?.createdAt !== taskCreatedAt) {
        await store.settleTaskNoteRequest(id, "pending", "failed", "That task was deleted or replaced.");
      } else if (await store.settleTaskNoteRequest(id, "pending", "dispatched")) {
        handed.push(request);
      }
    }
  }
  return handed;
}

const HALF_A_MINUTE = 30_000;

const sent = processWide("displays-sent", () => ({ what: "", at: 0 }));

/** While they stay the same, saving them now and then shows that the desktop app is still there. */
async function saveDisplays(scope: string, deviceId: string, displays: DisplayInfo): Promise<void> {
  const what = JSON.stringify([scope, deviceId, { ...displays, updatedAt: null }]);
  if (what === sent.what && Date.now() - sent.at <= HALF_A_MINUTE) return;
  await store.saveTaskNoteDisplays(deviceId, displays);
  Object.assign(sent, { what, at: Date.now() });
}
