"use client";

import { useEffect, useLayoutEffect, useRef } from "react";
import { isAsking } from "./layers.ts";
import { pressedAt } from "./presses.ts";

type Notes = {
  presses: readonly Event[];
  /** What was last typed into each field: React puts the stored text back into some. */
  texts: ReadonlyMap<EventTarget, string>;
  end(): void;
};

declare global {
  interface Window {
    tavrenlyEarly?: Notes;
  }
}

/** A page can be pressed and written in before its scripts have come. Once they have, all that happens again. */
export function EarlyPresses(): null {
  const missed = useRef(0);
  useLayoutEffect(() => {
    const notes = window.tavrenlyEarly;
    if (!notes) return;
    // The page may have come to life for the press that is under way: it hears that one, and all that follow.
    missed.current = notes.presses.filter(({ eventPhase }) => eventPhase === Event.NONE).length;
    // Before the user's next key.
    queueMicrotask(() => {
      for (const [field, text] of notes.texts) if (isField(field)) write(field, text);
    });
  }, []);
  useEffect(() => {
    const notes = window.tavrenlyEarly;
    window.tavrenlyEarly = undefined;
    if (!notes) return;
    // By then every part of the page listens.
    const timer = setTimeout(again);
    const stop = beforeNextLetter(again);
    function again() {
      stop();
      clearTimeout(timer);
      goOn(notes!, missed.current);
    }
  }, []);
  return null;
}

/** The cursor can be in its field before the letters are that were typed on the way there: those come first. */
export function beforeNextLetter(act: () => void): () => void {
  const hear = (event: KeyboardEvent) => {
    if (event.isTrusted && isText(event.target!)) act();
  };
  window.addEventListener("keydown", hear, true);
  return () => window.removeEventListener("keydown", hear, true);
}

const isField = (target: EventTarget | null) =>
  target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;

/** React tells of a text only when it isn't the one that it saw last. */
function write(field: (HTMLInputElement | HTMLTextAreaElement) & { _valueTracker?: Tracker }, text: string) {
  field.value = text;
  field._valueTracker?.setValue(`${text} `);
  field.dispatchEvent(new Event("input", { bubbles: true }));
}

type Tracker = { setValue(text: string): void };

/** What the browser itself has answered. */
const ANSWERED = "a[href], label, summary, input, textarea, select, [type=submit]";

function goOn({ presses, texts, end }: Notes, missed: number): void {
  end();
  for (const field of texts.keys()) {
    const isLeft = field !== document.activeElement;
    if (isLeft) field.dispatchEvent(new FocusEvent("focusout", { bubbles: true }));
  }
  const heard = presses.slice(missed).filter(({ type }) => type === "click");
  pressAgain(presses.slice(0, missed), new Set(heard.map(controlOf)));
}

/** Does again what presses would have done that nobody heard, but for those on controls that were `pressed` since. */
export async function pressAgain(presses: readonly Event[], pressed = new Set<Element>()): Promise<void> {
  for (const event of presses) {
    // A key that was pressed before its user saw the question is no answer.
    if (isAsking()) return;
    if (event instanceof KeyboardEvent) {
      if (pressKey(event)) continue;
    } else {
      const control = controlOf(event);
      // Who sees nothing happen presses once more.
      const isNew = !pressed.has(control) && !control.closest(ANSWERED);
      pressed.add(control);
      if (isNew) event.target!.dispatchEvent(new MouseEvent("click", event));
    }
    // The next key may be meant for what this one has opened.
    await null;
  }
}

const controlOf = ({ target }: Event) => pressedAt(target as Element);

/** Whether text can be written there. */
const isText = (target: EventTarget) => isField(target) || (target as HTMLElement).isContentEditable;

/** Ctrl+V types no letter, but Ctrl+Alt does. */
export const isShortcut = (event: KeyboardEvent) => event.metaKey || (event.ctrlKey && !event.altKey);

/** Presses a key where the cursor is now. Whether that wrote a letter. */
function pressKey(event: KeyboardEvent): boolean {
  const isWritten = isField(event.target);
  const target = isWritten ? event.target! : (document.activeElement ?? document.body);
  const isTaken = !target.dispatchEvent(new KeyboardEvent("keydown", event));
  if (isTaken || isWritten || !isText(target) || isShortcut(event) || event.key.length > 1) return false;
  return document.execCommand("insertText", false, event.key);
}
