import type { Metadata } from "next";
import { cache } from "react";
import { FloatingTask } from "../../../../../ui/notes/floating-task.tsx";
import { requireDesktopWindow } from "../../../actions/guard.ts";
import { noteScope } from "../../../notes/exchange.ts";
import { noteSnapshot, type TaskNoteSnapshot, versionOf } from "../../../notes/snapshot.ts";
import { getTranslation } from "../../../translation.ts";

type Props = {
  params: Promise<{ id: string }>;
  searchParams: Promise<{ scope?: string | string[]; createdAt?: string | string[] }>;
};

/** The card of a task note. The window keeps its address, also when its task or the account has changed since. */
export default async function FloatingTaskPage(props: Props) {
  const snapshot = await snapshotFor(props);
  return (
    <FloatingTask
      data={snapshot && { ...snapshot, events: newestOfEachKind(snapshot) }}
      version={versionOf(snapshot)}
    />
  );
}

export async function generateMetadata(props: Props): Promise<Metadata> {
  const [t, snapshot] = await Promise.all([getTranslation(), snapshotFor(props)]);
  if (!snapshot) return { title: t("Task note — Tavrenly") };
  const { key, title } = snapshot.task;
  return { title: t("{0} · {1} — Tavrenly", [key, title]) };
}

/** Read once for the page and its title: the framework gives both the same promises. */
const snapshotFor = cache(async ({ params, searchParams }: Props) => {
  await requireDesktopWindow();
  const [{ id }, { scope, createdAt }] = await Promise.all([params, searchParams]);
  const isOne = /^[1-9]\d*$/.test(id) && Number.isSafeInteger(Number(id));
  if (!isOne || typeof scope !== "string" || typeof createdAt !== "string") return null;
  return (await noteScope()) === scope ? noteSnapshot(scope, { id: Number(id), createdAt }) : null;
});

/** All that the card reads of a session's events, which may be thousands. */
function newestOfEachKind({ events }: TaskNoteSnapshot): TaskNoteSnapshot["events"] {
  const newest = new Map(events.map((event) => [event.kind, event]));
  return events.filter((event) => newest.get(event.kind) === event);
}
