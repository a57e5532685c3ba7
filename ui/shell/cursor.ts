"use client";

import { useEffect, useLayoutEffect, useRef } from "react";
import { beforeNextLetter, isShortcut, pressAgain } from "./early-presses.ts";
import { isWriting } from "./layers.ts";
import { takeFromLastPage, useNextPage } from "./next-page.ts";

const KEY = "tavrenly:cursor";

/** An editor appears some time after its page. */
const LATEST = 5_000;

/** How often it is looked for before its user's keys are the page's: a search or a task's panel doesn't come back. */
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

/** Whether it is done, or something else has the cursor by now. */
function putBack({ label, index, selection }: Cursor): boolean {
  if (document.activeElement !== document.body) return true;
  const field = fieldsOf(label)[index];
  if (!field) return false;
  field.focus();
  if (selection) (field as HTMLTextAreaElement).setSelectionRange(...selection);
  else getSelection()?.selectAllChildren(field);
  if (!selection) getSelection()?.collapseToEnd();
  return true;
}

/** Keeps what is typed from the page until the cursor is back, and has it typed then. */
function holdKeys(): () => void {
  const held = { early: [] as KeyboardEvent[], now: [] as KeyboardEvent[] };
  const hold = (event: KeyboardEvent) => {
    if (isWriting(event.target) || isShortcut(event) || /^F\d/.test(event.key)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    // What was pressed before the page could hear it comes again after the first keys that it hears.
    held[event.isTrusted ? "now" : "early"].push(event);
  };
  // The page may have come to life for the key that is under way, which is past the window's first listeners.
  document.addEventListener("keydown", hold);
  return () => {
    document.removeEventListener("keydown", hold);
    pressAgain([...held.early.splice(0), ...held.now.splice(0)]);
  };
}

/**
 * A page that loads again, as after an update of the planner, has the cursor where the user was writing. The rest of
 * the word would go to the page, where letters are commands.
 */
export function CursorOfLastPage(): null {
  useNextPage(KEY, cursorNow, ofThisWindow);
  const waiting = useRef<{ last: Cursor; release: () => void }>(null);
  // Before the page listens to keys.
  useLayoutEffect(() => {
    const last = takeFromLastPage<Cursor>(KEY, ofThisWindow);
    if (last?.page === pageNow()) waiting.current = { last, release: holdKeys() };
  }, []);
  useEffect(() => {
    if (!waiting.current) return;
    const { last, release } = waiting.current;
    const end = performance.now() + LATEST;
    let looks = last.selection ? LOOKS.field : LOOKS.editor;
    const timer = setInterval(() => {
      if (putBack(last) || performance.now() > end) stop();
      else if (--looks === 0) release();
    }, 20);
    // Behind what was pressed before the page came to life, which waits for the same letter.
    const stopWaiting = beforeNextLetter(release);
    const stop = () => {
      stopWaiting();
      clearInterval(timer);
      release();
    };
    return stop;
  }, []);
  return null;
}
