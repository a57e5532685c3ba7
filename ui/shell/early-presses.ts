"use client";

import { useEffect, useLayoutEffect, useRef } from "react";
import { pressedAt } from "./presses.ts";

type Notes = {
  presses: Event[];
  /** What was last typed into each field: React puts the stored text back into some. */
  texts: Map<EventTarget, string>;
};

declare global {
  interface Window {
    /** Ends the noting. */
    tavrenlyEarly?: () => Notes;
  }
}

/** A page can be pressed and written in before its scripts have come. Once they have, all that happens again. */
export function EarlyPresses(): null {
  const missed = useRef<Notes>(null);
  useLayoutEffect(() => {
    const notes = window.tavrenlyEarly?.();
    if (!notes) return;
    window.tavrenlyEarly = undefined;
    missed.current = notes;
    // The page may have come to life for the press that is under way: it hears that one.
    notes.presses = notes.presses.filter(({ eventPhase }) => eventPhase === Event.NONE);
    // Before the user's next key.
    queueMicrotask(() => {
      for (const [field, text] of notes.texts) if (isField(field)) write(field, text);
    });
  }, []);
  useEffect(() => {
    const notes = missed.current;
    missed.current = null;
    // By then every part of the page listens.
    if (notes) setTimeout(() => goOn(notes));
  }, []);
  return null;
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

async function goOn({ presses, texts }: Notes): Promise<void> {
  for (const field of texts.keys()) {
    const isLeft = field !== document.activeElement;
    if (isLeft) field.dispatchEvent(new FocusEvent("focusout", { bubbles: true }));
  }
  let pressed: Element | null = null;
  for (const event of presses) {
    const control = event.type === "click" ? pressedAt(event.target as Element) : null;
    if (event instanceof KeyboardEvent) pressKey(event);
    // Who sees nothing happen presses once more.
    else if (control !== pressed && !control?.closest(ANSWERED)) {
      event.target!.dispatchEvent(new MouseEvent("click", event));
    }
    pressed = control;
    // The next key may be meant for what this one has opened.
    await null;
  }
}

function pressKey(event: KeyboardEvent): void {
  const isWritten = isField(event.target);
  const target = isWritten ? event.target! : (document.activeElement ?? document.body);
  const isTaken = !target.dispatchEvent(new KeyboardEvent("keydown", event));
  if (isTaken || isWritten || !isField(target) || event.key.length > 1) return;
  write(target, target.value + event.key);
}
