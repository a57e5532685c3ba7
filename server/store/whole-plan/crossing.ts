import { nameBaseTwice, namePatchTwice } from "../../device/diffs.ts";
import { isImageFile, nameImageTwice, otherImageName } from "../../device/images.ts";
import { randomId } from "../../device/random-id.ts";
import { isAttached, isInTerminal } from "../../domain/attention.ts";
import { diffOf } from "../../domain/diffs.ts";
import { CUT_OFF_TEXT, isLiveSession } from "../../domain/sessions.ts";
import type { Session, SessionEvent } from "../../domain/types.ts";
import type { NewIds, PlanRows } from "../records/plan.ts";

/** What becomes of a plan that leaves one store for the other, where the first one keeps it too. */

/** Names of files, by those that the plan had for them before. */
export type OwnFiles = { images: Map<string, string>; patches: Map<string, string> };

/** The plan as it names files of its own: what is deleted in one plan stays in the other. */
export function withOwnFiles(plan: PlanRows): { plan: PlanRows; files: OwnFiles } {
  const files: OwnFiles = { images: new Map(), patches: new Map() };
  const attachments = plan.attachments.map((row) => {
    if (!isImageFile(row.file)) return row;
    const file = files.images.get(row.file) ?? otherImageName(row.file);
    files.images.set(row.file, file);
    return { ...row, file };
  });
  const reports = plan.reports.map((row) => {
    const diff = diffOf(row.diff);
    if (!diff?.patchId) return { ...row, diff };
    const patchId = files.patches.get(diff.patchId) ?? randomId();
    files.patches.set(diff.patchId, patchId);
    return { ...row, diff: { ...diff, patchId } };
  });
  return { plan: { ...plan, attachments, reports }, files };
}

type Sessions = NewIds["sessions"];

/**
 * How each of the sessions found its folder is noted under its id. It answers how to take back what the plan got by
 * this, and no more: the other plan may have notes of the same sessions.
 */
export function bringFiles({ images, patches }: OwnFiles, sessions: Sessions): () => void {
  const brought: (() => void)[] = [];
  const takeBack = () => {
    for (const back of brought) back();
  };
  try {
    for (const [file, other] of images) brought.push(nameImageTwice(file, other));
    for (const [patch, other] of patches) brought.push(namePatchTwice(patch, other));
    for (const [session, other] of sessions) brought.push(nameBaseTwice(String(session), String(other)));
  } catch (failure) {
    takeBack();
    throw failure;
  }
  return takeBack;
}

/** The agents at work on the plan don't come with it. Their sessions can be resumed. */
export function withoutAgents(plan: PlanRows, now: string): PlanRows {
  const events = Map.groupBy(plan.session_events, ({ session_id: id }) => id);
  const left = plan.sessions.filter((row) => {
    const session = row as Pick<Session, "status" | "surface">;
    const own = (events.get(row.id) ?? []) as SessionEvent[];
    return isLiveSession(session) && isInTerminal(session, own) && !isAttached(own);
  });
  const taskIds = new Set(left.map(({ task_id: id }) => id));
  return {
    ...plan,
    tasks: plan.tasks.map((task) =>
      taskIds.has(task.id) && task.status === "progress" ? { ...task, status: "todo" } : task,
    ),
    sessions: plan.sessions.map((session) =>
      left.includes(session) ? { ...session, status: "closed", ended_at: now } : session,
    ),
    session_events: [
      ...plan.session_events,
      ...left.map(({ id }) => ({ session_id: id, at: now, kind: "closed", text: CUT_OFF_TEXT })),
    ],
  };
}
