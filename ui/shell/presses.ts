"use client";

import { type MouseEvent as Click, useLayoutEffect } from "react";

/* Which presses count, and when. Those on a page that still loads are the matter of `EarlyPresses`. */

/** The control whose word or icon was hit, or a place in which every click of a quick series counts. */
export const pressedAt = (target: Element) =>
  target.closest("[data-counts-clicks]") ?? target.closest("a, button, [tabindex]") ?? target;

/** What a press that isn't over holds back. */
let heldBack: (() => void)[] | null = null;

function onPress({ type }: Event) {
  const acts = heldBack ?? [];
  heldBack = type === "mousedown" ? [] : null;
  for (const act of acts) act();
}

if (globalThis.window) {
  // A drag and the browser's own menu keep the release to themselves.
  for (const name of ["mousedown", "mouseup", "dragstart", "contextmenu"]) {
    window.addEventListener(name, onPress, true);
  }
}

/**
 * For what adds or takes a row when its field is left. A press elsewhere does that with its release: any sooner, what is
 * pressed would lie in another place by then, and miss its click.
 */
export function afterPress(act: () => void): void {
  if (heldBack) heldBack.push(act);
  else act();
}

/** For a control whose second click would take back what the first did. */
export const once =
  (press: () => void) =>
  ({ detail }: Click) => {
    if (detail < 2) press();
  };

function hold(event: Event) {
  event.preventDefault();
  event.stopPropagation();
}

/**
 * A double click is one press, and so is a key that is held down. What it has opened or laid bare, be it a dialog or
 * another page, lies under the pointer or has the keyboard before it is over: nothing in there is pressed.
 */
export function SinglePresses(): null {
  useLayoutEffect(() => {
    let pressed: Element | null = null;
    let isHeld = false;
    const onMouseDown = (event: MouseEvent) => {
      const target = event.target as Element;
      const control = pressedAt(target);
      if (event.detail < 2) pressed = control;
      // In a field there is nothing to press: a double click selects a word.
      isHeld = control !== pressed && !target.matches(":read-write");
      if (isHeld) hold(event);
    };
    const onClick = (event: MouseEvent) => {
      if (isHeld && event.detail > 1) hold(event);
    };
    const onKeyDown = (event: KeyboardEvent) => {
      const { key, repeat, ctrlKey, metaKey } = event;
      if (!repeat || (key !== "Enter" && key !== "Escape")) return;
      const writesLines = (event.target as Element).matches(":read-write:not(input)");
      if (key === "Escape" || ctrlKey || metaKey || !writesLines) hold(event);
    };
    const listening = new AbortController();
    const early = { capture: true, signal: listening.signal };
    window.addEventListener("mousedown", onMouseDown, early);
    window.addEventListener("click", onClick, early);
    window.addEventListener("keydown", onKeyDown, early);
    return () => listening.abort();
  }, []);
  return null;
}
