"use client";

import { useEffect } from "react";
import { readyAfter } from "./early-presses.ts";
import { takeFromLastPage, useNextPage } from "./next-page.ts";

const KEY = "tavrenly:cursor";

/** How often it is looked for: an editor appears some time after its page, and a search doesn't come back. */
const LOOKS = { field: 10, editor: 50 };

type Cursor = {
  page: string;
  label: string;
  /** Among the fields of this label. */
  index: number;
  selection: [start: number, end: number] | null;
};

/** Whoever starts the desktop app again isn't in the middle of a word. */
const ofThisWindow = () => sessionStorage;

const pageNow = () => location.pathname + location.search;

const fieldsOf = (label: string) => [
  ...document.querySelectorAll<HTMLElement>(
    `:is(input, textarea, [contenteditable="true"])[aria-label="${CSS.escape(label)}"]`,
  ),
];

function cursorNow(): Cursor | null {
  const field = document.activeElement as HTMLElement | null;
  const label = field?.getAttribute("aria-label");
  const index = label ? fieldsOf(label).indexOf(field!) : -1;
  if (!label || index < 0) return null;
  const { selectionStart: start, selectionEnd: end } = field as HTMLTextAreaElement;
  return { page: pageNow(), label, index, selection: Number.isInteger(start) ? [start, end] : null };
}

async function putBack({ page, label, index, selection }: Cursor): Promise<void> {
  // A dialog that opens by itself has the cursor before the next look, and so the user's next letter.
  const isTaken = new Promise((resolve) => addEventListener("focusin", resolve, { once: true }));
  for (let looks = selection ? LOOKS.field : LOOKS.editor; looks > 0; looks--) {
    await Promise.race([isTaken, new Promise((resolve) => setTimeout(resolve, 20))]);
    if (document.activeElement !== document.body || page !== pageNow()) return;
    const field = fieldsOf(label)[index];
    if (!field) continue;
    field.focus();
    if (selection) return (field as HTMLTextAreaElement).setSelectionRange(...selection);
    getSelection()?.selectAllChildren(field);
    return getSelection()?.collapseToEnd();
  }
}

/**
 * A page that loads again, as after an update of the planner, has the cursor where the user was writing. The rest of
 * the word would go to the page, where letters are commands.
 */
export function CursorOfLastPage(): null {
  useNextPage(KEY, cursorNow, ofThisWindow);
  useEffect(() => {
    const last = takeFromLastPage<Cursor>(KEY, ofThisWindow);
    if (last) readyAfter(putBack(last));
  }, []);
  return null;
}
