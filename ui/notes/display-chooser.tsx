"use client";

import { type FormEvent, useEffect, useState } from "react";
import type { NoteDisplay } from "../../server/domain/types.ts";
import { type DisplayRequest, desktop } from "../shell/bridge.ts";
import { Dialog } from "../shell/dialog.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Button } from "../shell/ui.tsx";

/** Asks for a screen whenever the desktop wants to know one. */
export function DisplayChooserHost() {
  // Null while nothing is asked. A newer request replaces the older one, and as its requestId is
  // the dialog's key, the chosen screen, the checkbox and any failure start afresh.
  const [request, setRequest] = useState<DisplayRequest | null>(null);
  // The state setter itself is the listener, and what the subscription returns becomes the
  // effect's cleanup. Without a desktop the chain ends in undefined, so no question ever comes up.
  useEffect(() => desktop()?.onTaskNoteDisplayRequest?.(setRequest), []);
  return (
    request && <DisplayChooser key={request.requestId} request={request} onEnd={() => setRequest(null)} />
  );
}

/**
 * From left to right, and from top to bottom where x is equal: (1920, 0), (0, 1080), (0, 0) become
 * (0, 0), (0, 1080), (1920, 0). It sorts a copy. The layout settings number their screens by this
 * function too, so both must keep using it for the numbers to agree.
 */
export const inOrder = <Display extends NoteDisplay>(displays: readonly Display[]) =>
  displays.toSorted((one, other) => one.x - other.x || one.y - other.y);

/** The desktop removes it once it has its answer. A cancel that it doesn't take still ends the question. */
function DisplayChooser({ request, onEnd }: { request: DisplayRequest; onEnd: () => void }) {
  const t = useTranslation();
  const displays = inOrder(request.displays);
  // Starts with the primary screen, else the first in order. With no screens it is undefined,
  // which is why the submit handler and its button both check it.
  const [chosen, setChosen] = useState(() => displays.find(({ primary }) => primary) ?? displays[0]);
  const [remember, setRemember] = useState(false);
  // A failed choice leaves "sending" for "failed", which enables the controls again for another
  // try.
  const [state, setState] = useState<"open" | "sending" | "failed">("open");
  const sending = state === "sending";

  async function answer(display: NoteDisplay | null) {
    // The buttons are disabled by now, but closing the dialog also ends up here; this keeps a
    // second answer from going out while the first is pending.
    if (sending) return;
    setState("sending");
    // Stays null for a cancel, so the desktop gets either a screen with the remember flag or null.
    const choice = display && { displayId: display.id, remember };
    // Without a desktop or this method the result is undefined, and a rejected call becomes false;
    // both then count as not taken, like a plain refusal.
    const taken = await desktop()
      ?.chooseTaskNoteDisplay?.(request.requestId, choice)
      .catch(() => false);
    // The state stays "sending" on purpose: the controls remain disabled until the dialog is
    // removed.
    if (taken) return;
    if (display) setState("failed");
    else onEnd();
  }
  function submit(event: FormEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    if (chosen) answer(chosen);
  }

  const title = t("Where should your notes go?");
  const what = request.count === 1 ? t("this task") : t("{0} tasks", [request.count]);
  return (
    <Dialog label={title} width={480} onClose={() => answer(null)}>
      <form className="flex min-h-0 flex-col" onSubmit={submit}>
        <div className="grid min-h-0 gap-3 overflow-y-auto px-5 pt-4 pb-5">
          <div>
            <h2 className="font-medium text-fg text-view">{title}</h2>
            <p className="text-mut">
              {t("Choose a screen for")} {what}
              {t(". You can change it later in Layout.")}
            </p>
          </div>
          {request.defaultDisplay && <p>{t("Your saved screen is disconnected. Choose another screen.")}</p>}
          {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would draw its own frame */}
          <div role="group" aria-label={t("Choose a screen")} className="grid grid-cols-2 gap-2">
            {displays.map((display, index) => (
              <button
                key={display.id}
                type="button"
                className="card mt-0 text-left hover:bg-hover aria-pressed:border-accent-line aria-pressed:bg-accent-tint"
                aria-label={t("Use screen {0}", [display.id])}
                aria-pressed={display.id === chosen?.id}
                title={display.label}
                disabled={sending}
                onClick={() => setChosen(display)}
              >
                <span className="flex gap-2 text-fg">
                  <span className="text-mut">{index + 1}</span>
                  <span className="truncate">{display.label}</span>
                </span>
                <span className="text-caption text-mut">
                  {display.width} × {display.height}
                  {display.primary && ` · ${t("Main")}`}
                </span>
              </button>
            ))}
          </div>
          {chosen && chosen.capacity < request.count && (
            <p>
              {t("This screen fits")} {chosen.capacity}{" "}
              {t("readable notes. The remaining tasks will stay in the planner.")}
            </p>
          )}
          <label className="flex items-center gap-2">
            <input
              type="checkbox"
              checked={remember}
              disabled={sending}
              onChange={(event) => setRemember(event.target.checked)}
            />
            {t("Remember this screen on this computer")}
          </label>
          {state === "failed" && (
            <p role="alert" className="text-danger">
              {t("Couldn't select this screen. Close the dialog and try again.")}
            </p>
          )}
        </div>
        <div className="dialog-foot justify-end">
          <Button variant="ghost" disabled={sending} onClick={() => answer(null)}>
            {t("Cancel")}
          </Button>
          <Button type="submit" variant="primary" autoFocus disabled={sending || !chosen}>
            {t("Show notes")}
          </Button>
        </div>
      </form>
    </Dialog>
  );
}
