import type { PointerEvent as Press } from "react";
import { CONTAINED, isPageCovered } from "./layers.ts";

type PointerDrag = {
  /** What the pointer looks like until the end, wherever it is. */
  cursor: "grabbing" | "ns-resize" | "ew-resize" | "nwse-resize" | "nesw-resize" | "crosshair";
  /** How many pixels the pointer may go and still click. At 0 the press itself is the first move. */
  threshold?: number;
  /** Only the way to the left and right counts towards the threshold. */
  sideways?: boolean;
  /** The middle button drags too. */
  middle?: boolean;
  /** So does a finger: only where the element keeps it from scrolling. */
  touch?: boolean;
  /** Called for the move that makes the press a drag, and for each one after it. */
  onMove: (pointer: PointerEvent) => void;
  /** Ends what `onMove` began: with the release, or with null when the user or the system gave the drag up. */
  onEnd: (release: PointerEvent | null) => void;
};

/**
 * Makes a press the possible beginning of a drag; a finger's mostly scrolls and taps instead. No element around the
 * pressed one hears of the press. A drag that was released or given up doesn't click as well.
 */
export function startDrag(press: Press, drag: PointerDrag): void {
  const { cursor, threshold = 4, sideways, middle, touch, onMove, onEnd } = drag;
  const isDragButton = press.button === 0 || (middle && press.button === 1);
  if ((press.pointerType === "touch" && !touch) || !isDragButton) return;
  CONTAINED.onPointerDown(press);
  // The browser would begin to scroll by itself.
  if (press.button === 1) press.preventDefault();

  const root = document.documentElement;
  const listeners = new AbortController();
  let state: "pressed" | "dragging" | "over" = "pressed";

  function listen<Name extends keyof WindowEventMap>(
    name: Name,
    hear: (event: WindowEventMap[Name]) => void,
  ) {
    window.addEventListener(name, hear, { capture: true, signal: listeners.signal });
  }

  function move(pointer: PointerEvent) {
    if (state === "pressed") {
      const across = pointer.clientX - press.clientX;
      const down = sideways ? 0 : pointer.clientY - press.clientY;
      if (Math.hypot(across, down) < threshold) return;
      state = "dragging";
      root.style.setProperty("--drag-cursor", cursor);
      root.dataset.dragging = "";
    }
    if (state === "dragging") onMove(pointer);
  }

  function end(release: PointerEvent | null) {
    const wasDragging = state === "dragging";
    state = "over";
    if (!wasDragging) return;
    delete root.dataset.dragging;
    onEnd(release);
  }

  function leave(release: PointerEvent | null) {
    listeners.abort();
    if (state !== "pressed") swallowClick();
    end(release);
  }

  // Without a button, its release went to another window.
  listen("pointermove", (pointer) => (pointer.buttons === 0 ? leave(null) : move(pointer)));
  listen("pointerup", leave);
  listen("pointercancel", () => leave(null));
  listen("selectstart" as "select", (event) => event.preventDefault());
  // The button is still down: its release ends the press, and clicks no more.
  listen("keydown", (event) => {
    if (event.key !== "Escape") return;
    // The dialog in which it drags stays open. On a page the same key also clears the selection.
    if (state === "dragging" && isPageCovered()) event.preventDefault();
    end(null);
  });

  if (threshold === 0) move(press.nativeEvent);
}

export const isDragging = () => "dragging" in document.documentElement.dataset;

/** The browser sends the click of a release at once, or none. A busy one tells of the next press before any timer. */
function swallowClick() {
  const listeners = new AbortController();
  const options = { capture: true, signal: listeners.signal };
  const swallow = (click: Event) => {
    click.stopPropagation();
    click.preventDefault();
    listeners.abort();
  };
  window.addEventListener("click", swallow, options);
  window.addEventListener("pointerdown", () => listeners.abort(), options);
  setTimeout(() => listeners.abort());
}
