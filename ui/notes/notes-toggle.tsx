"use client";

import { useEffect, useState } from "react";
import { useAction } from "../shell/action.ts";
import { desktop, type NotesState, useDesktopOffers } from "../shell/bridge.ts";
import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Button } from "../shell/ui.tsx";

/** Shows or hides all task notes. */
export function NotesToggle() {
  const t = useTranslation();
  const { run, pending } = useAction();
  const offered = useDesktopOffers("toggleTaskNotes");
  const [notes, setNotes] = useState<NotesState | null>(null);
  useEffect(() => {
    // What the desktop tells by itself is newer than its answer.
    const isNews = (now: NotesState | null) => setNotes((known) => known ?? now);
    const end = desktop()?.onTaskNotesChanged?.(setNotes);
    desktop()
      ?.taskNotesState?.()
      .then(isNews, () => {});
    return end;
  }, []);
  if (!offered || !notes) return null;

  async function toggle() {
    const answer = await desktop()!.toggleTaskNotes!().catch(() => null);
    if (!answer) {
      return { ok: false, error: "Couldn't show or hide notes. Try again when Tavrenly is ready." };
    }
    setNotes(answer);
    return answer;
  }
  const { count, visible } = notes;
  const name = visible ? t("Hide task notes") : t("Show task notes");
  return (
    <Button
      variant="ghost"
      aria-label={name}
      aria-pressed={visible}
      title={count > 0 ? `${name} (${count})` : t("Show all open tasks as notes")}
      disabled={pending}
      onClick={() => run(toggle)}
    >
      <Icon name="layers" size={14} />
      {visible ? t("Hide notes") : t("Show notes")}
      {count > 0 && <span>{count}</span>}
    </Button>
  );
}
