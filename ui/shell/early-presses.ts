"use client";

import { useEffect, useLayoutEffect } from "react";
import { isAsking } from "./layers.ts";
import { pressedAt } from "./presses.ts";

type Field = HTMLInputElement & { _valueTracker?: { setValue(text: string): void } };

declare global {
  interface Window {
    tavrenlyEarly?: {
      /** What was last typed into each field: React puts the stored text back into some. */
      texts: ReadonlyMap<Field, string>;
      release(): readonly Event[];
    };
  }
}

let ready = Promise.resolve();

/** For what has to be done before the page takes keys. */
export function readyAfter(done: Promise<void>): void {
  ready = done;
}

/** A page can be pressed and written in before it is ready. Once it is, all that happens: this stands behind its parts. */
export function EarlyPresses(): null {
  useLayoutEffect(() => {
    // Before the user's next key.
    queueMicrotask(() => window.tavrenlyEarly?.texts.forEach(writeAgain));
  }, []);
  useEffect(() => {
    const cursor = document.activeElement;
    ready.finally(() => pressAgain(window.tavrenlyEarly?.release() ?? [], cursor));
  }, []);
  return null;
}

function writeAgain(text: string, field: Field): void {
  // One that adds to a list may have by now what the last page left there.
  field.value = "adds" in field.dataset ? field.defaultValue + text : text;
  // React tells of a text only when it isn't the one that it saw last.
  field._valueTracker?.setValue(`${text} `);
  field.dispatchEvent(new Event("input", { bubbles: true }));
  if (field !== document.activeElement) field.dispatchEvent(new FocusEvent("focusout", { bubbles: true }));
}

async function pressAgain(presses: readonly Event[], cursor: Element | null): Promise<void> {
  const clicked = new Set<Element>();
  let last: Element | undefined;
  for (const event of presses) {
    // A key that was pressed before its user saw the question is no answer.
    if (isAsking()) return;
    const target = event.target as HTMLElement;
    if (event instanceof KeyboardEvent) {
      // What was opened from there has the cursor by now: the rest is for that. A field keeps its own.
      const isLed = target === document.body || (target === last && !target.matches("input"));
      const taker = isLed && document.activeElement !== cursor ? document.activeElement : target;
      pressKey(event, taker as HTMLElement);
      last = target;
    } else {
      last = pressedAt(target);
      // Who sees nothing happen clicks once more.
      if (!clicked.has(last)) target.dispatchEvent(new MouseEvent("click", event));
      clicked.add(last);
    }
    await null;
  }
}

function pressKey(event: KeyboardEvent, target: HTMLElement): void {
  const { key, ctrlKey, altKey, metaKey } = event;
  const isTaken = !target.dispatchEvent(new KeyboardEvent("keydown", event));
  // Ctrl+V types no letter, but Ctrl+Alt does.
  const isText = key === "Backspace" || (key.length === 1 && !metaKey && (!ctrlKey || altKey));
  if (isTaken || !isText || !target.isConnected || !target.matches(":read-write")) return;
  // Whoever has ended a line there may write in another field by now.
  const cursor = document.activeElement as HTMLElement;
  target.focus();
  if (key === "Backspace") document.execCommand("delete");
  else document.execCommand("insertText", false, key);
  cursor.focus();
}
