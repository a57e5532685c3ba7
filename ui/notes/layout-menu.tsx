"use client";

import { lazy, Suspense, useRef, useState } from "react";
import { useDesktopOffers } from "../shell/bridge.ts";
import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { IconButton } from "../shell/ui.tsx";

/** Only who has the desktop app loads it, and only to change the layout. */
const NoteLayout = lazy(() => import("./note-layout.tsx"));

/** Opens the settings by which the task notes are laid out. */
export function NoteLayoutMenu() {
  const t = useTranslation();
  const offered = useDesktopOffers("taskNoteLayout");
  const button = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(false);
  if (!offered) return null;
  return (
    <>
      <IconButton
        ref={button}
        label={t("Task note layout")}
        title={t("Layout")}
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        <Icon name="layout" />
      </IconButton>
      {open && (
        <Suspense>
          <NoteLayout button={button} onClose={() => setOpen(false)} />
        </Suspense>
      )}
    </>
  );
}
