import { type RefObject, type SyntheticEvent, useEffectEvent, useLayoutEffect, useState } from "react";

/** What lies above what. */
export const LAYER = {
  offer: 20,
  panel: 30,
  drawer: 40,
  approvals: 50,
  popover: 60,
  dialog: 65,
  palette: 68,
  confirm: 70,
  menu: 80,
  picker: 90,
  toast: 100,
} as const;

/* Where floating things stand: pure, in window coordinates. */

/** How far they keep from the window's edges. */
const EDGE = 8;

export type Size = { width: number; height: number };
export type Box = { left: number; top: number; right: number; bottom: number };
export type Place = { left: number; top: number; width: number; maxHeight?: number; height?: number };

/** Under its trigger, or above it where only that gives it more room; at most `tallest` high. */
export function placeMenu(
  trigger: Box,
  content: Size,
  window: Size,
  align: "left" | "right" = "left",
  tallest = 320,
): Place {
  const width = Math.min(content.width, window.width - 2 * EDGE);
  const below = window.height - EDGE - (trigger.bottom + 4);
  const above = trigger.top - 4 - EDGE;
  const down = content.height <= below || below >= above;
  const maxHeight = Math.max(80, Math.min(tallest, down ? below : above));
  const left = align === "right" ? trigger.right - width : trigger.left;
  return {
    left: Math.max(EDGE, Math.min(left, window.width - width - EDGE)),
    top: down ? trigger.bottom + 4 : trigger.top - 4 - Math.min(content.height, maxHeight),
    width,
    maxHeight,
  };
}

/** Placed like a menu, but above its trigger it is seen whole, and covers that where the window is low. */
export function placeDates(trigger: Box, content: Size, window: Size, align: "left" | "right"): Place {
  const place = placeMenu(trigger, content, window, align, Number.POSITIVE_INFINITY);
  if (place.top > trigger.top) return place;
  const top = Math.max(EDGE, trigger.top - 4 - content.height);
  return { ...place, top, maxHeight: window.height - 2 * EDGE };
}

/** What a popover floats beside: an element's box, or a point, which has no size. */
export type PopoverAnchor = { x: number; y: number; w?: number; h?: number };

/** To the right of its anchor, or to the left where the window ends. */
export function placePopover(anchor: PopoverAnchor, content: Size, window: Size): Place {
  const width = Math.min(content.width, window.width - 2 * EDGE);
  const right = anchor.x + (anchor.w ?? 0) + 6;
  const fits = right + width <= window.width - EDGE;
  return {
    left: fits ? right : Math.max(EDGE, anchor.x - width - 6),
    top: Math.max(EDGE, Math.min(anchor.y, window.height - EDGE - content.height)),
    width,
    maxHeight: window.height - 2 * EDGE,
  };
}

/** A list under its field, or above it where it can't be as tall as it may. Its height stays while it is searched. */
export function placePicker(trigger: Box, content: Size, window: Size): Place {
  const width = Math.min(Math.max(300, trigger.right - trigger.left), window.width - 2 * EDGE);
  const below = window.height - trigger.bottom - 12;
  const tallest = Math.min(340, Math.max(below, trigger.top - 12));
  const height = Math.min(tallest, content.height);
  return {
    left: Math.max(EDGE, Math.min(trigger.left, window.width - width - EDGE)),
    top: below >= tallest ? trigger.bottom + 4 : Math.max(EDGE, trigger.top - height - 4),
    width,
    height,
  };
}

export const windowSize = (): Size => ({ width: window.innerWidth, height: window.innerHeight });

/* What is open: one stack, the newest on top. */

export type Cause = "escape" | "press" | "scroll" | "resize" | "popstate" | "pagehide";
type Part = RefObject<HTMLElement | null>;

type LayerOptions = {
  /** The floating element. */
  panel: Part;
  /** The control that opens and closes it: a press there is its own matter. */
  trigger?: Part;
  /** What it hangs on, where that isn't the trigger. */
  holder?: () => Element | null | undefined;
  /** A dialog keeps the focus, stays through scrolling and resizing, and shields what lies under it. */
  modal?: boolean;
};

type Layer = Pick<Partial<LayerOptions>, "panel" | "trigger" | "modal"> & {
  close(cause: Cause, event: Event): void;
  /** Whether what it hangs on has left its place. */
  isMoved?: () => boolean;
  /** What had the focus when it opened; after it, should that be gone, what had it before. */
  openers: HTMLElement[];
};

// Replaced, never changed in place: closing one layer may close others.
let stack: Layer[] = [];

/** Whether a dialog, a menu or the like lies over the page. */
export const isPageCovered = () => stack.some((layer) => layer.panel?.current);

/** Whether a question waits for its answer: nothing else may open over it. */
export const isAsking = () =>
  stack.some((layer) => layer.panel?.current?.getAttribute("role") === "alertdialog");

const topmost = () => stack.findLast((layer) => layer.panel?.current);

/** Whether an element lies in what was opened last. Keys that no control takes belong to that alone. */
export const isOnTop = (element: Element | null) => holds(topmost()?.panel, element);

const FIELDS = "input, textarea, select, [contenteditable='true']";

/** Whether a key pressed there belongs to what the user is writing or answering, not to the page. */
export const isWriting = (target: EventTarget | null) =>
  target instanceof Element && target.closest(`${FIELDS}, [role='dialog'], [role='alertdialog']`) !== null;

const holds = (part: Part | undefined, target: EventTarget | null) =>
  target instanceof Node && !!part?.current?.contains(target);

const EVENTS = ["keydown", "pointerdown", "scroll", "resize", "popstate", "pagehide"];

function hear(event: Event) {
  if (event.type === "keydown") onKey(event as KeyboardEvent);
  else if (event.type === "pointerdown") closeAbove(event.target, "press", event);
  else closeAbove(event.target, event.type as Cause, event);
}

function onKey(event: KeyboardEvent) {
  if (event.defaultPrevented || event.isComposing) return;
  const top = topmost();
  if (event.key === "Tab" && top) moveFocus(top, event);
  if (event.key !== "Escape") return;
  if (top) event.preventDefault();
  for (const layer of top ? [top] : stack) layer.close("escape", event);
}

/** Closes every layer above the one in which it happened. */
function closeAbove(target: EventTarget | null, cause: Cause, event: Event) {
  let closed = false;
  for (const layer of stack.toReversed()) {
    if (!layer.panel) continue;
    if (holds(layer.panel, target) || (cause === "press" && holds(layer.trigger, target))) return;
    // Lists behind it scroll by themselves when rows come or go.
    if (cause === "scroll" && !layer.modal && !layer.isMoved?.()) continue;
    // A press beside an open menu closes that menu, not the dialog under it with all that was typed there.
    if (!layer.modal || (cause === "press" && !closed)) layer.close(cause, event);
    if (layer.modal) return;
    closed = true;
  }
}

/**
 * Floating elements stand at the end of the page, where Tab reaches them last or leaves the page. It goes
 * round instead: within a dialog, or from a menu's opener through the menu and back.
 */
function moveFocus(layer: Layer, event: KeyboardEvent) {
  const panel = layer.panel!.current!;
  const from = document.activeElement ?? document.body;
  const inside = panel.contains(from);
  const stops = stopsIn(panel);
  if (stops.length === 0 && !layer.modal) return;
  if (event.shiftKey) stops.reverse();
  const ahead = event.shiftKey ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
  if (inside && stops.some((stop) => from.compareDocumentPosition(stop) & ahead)) return;
  event.preventDefault();
  const opener = inside && !layer.modal && layer.openers.find(isInSight);
  (opener || stops[0] || panel).focus();
}

/** What Tab stops at. */
const stopsIn = (element: Element) =>
  [
    ...element.querySelectorAll<HTMLElement>(
      "a[href], button, input, select, textarea, summary, [tabindex], [contenteditable]",
    ),
  ].filter(
    (stop) => (stop.tabIndex >= 0 || stop.isContentEditable) && !stop.matches(":disabled") && isInSight(stop),
  );

/** Gives the focus to the page, past everything that stands around it: to the task that its address opens, if any. */
export function enterPage(): void {
  const page = document.querySelector("main")!;
  const task = location.search.includes("task=") ? page.querySelector<HTMLElement>("aside[tabindex]") : null;
  (task ?? stopsIn(page)[0])?.focus();
}

/** An opener may be gone by now, or hidden with the drawer that it stands in. */
const isInSight = (element: Element) => element.checkVisibility({ visibilityProperty: true });

function focused(): HTMLElement[] {
  const element = document.activeElement;
  if (!(element instanceof HTMLElement) || element === document.body) return [];
  const layer = stack.findLast((layer) => holds(layer.panel, element));
  return [element, ...(layer?.openers ?? [])];
}

function enter(layer: Layer): () => void {
  if (stack.length === 0) for (const name of EVENTS) window.addEventListener(name, hear, name === "scroll");
  stack = [...stack, layer];
  return () => {
    stack = stack.filter((other) => other !== layer);
    if (stack.length === 0)
      for (const name of EVENTS) window.removeEventListener(name, hear, name === "scroll");
  };
}

/** Tells whether an element has left the place that it has now. One that is gone has left nothing behind to follow. */
function placeOf(element: Element | null | undefined): () => boolean {
  if (!element) return () => true;
  const { left, top } = element.getBoundingClientRect();
  return () => {
    if (!element.isConnected) return false;
    const now = element.getBoundingClientRect();
    return Math.abs(now.left - left) > 1 || Math.abs(now.top - top) > 1;
  };
}

/**
 * Makes the calling component a layer while it is mounted. It closes on Escape when it is the topmost, on a
 * press outside, when what it hangs on is scrolled away, and on resizing; the focus returns to what had it before.
 */
export function useLayer(options: LayerOptions, onClose: (cause: Cause, event: Event) => void) {
  const { panel, trigger, modal } = options;
  const close = useEffectEvent(onClose);
  const holder = useEffectEvent(() => trigger?.current ?? options.holder?.());
  const [openers] = useState(focused);
  useLayoutEffect(() => {
    const leave = enter({
      panel,
      trigger,
      modal,
      openers,
      close: (cause, event) => close(cause, event),
      isMoved: placeOf(holder()),
    });
    return () => {
      leave();
      // Once the page is redrawn: what opens in place of this layer may have taken the focus.
      queueMicrotask(() => {
        if (document.activeElement !== document.body) return;
        openers.find(isInSight)?.focus({ preventScroll: true });
      });
    };
  }, [panel, trigger, modal, openers]);
}

/**
 * Leaves the field of a part in which the user writes, also before that closes otherwise than by Escape: what was typed
 * counts once its field is left, and a field that is gone never hears that it was.
 */
export function leaveField({ current: panel }: Part) {
  const field = document.activeElement;
  if (panel?.contains(field)) (field as HTMLElement).blur();
}

/** Calls `onEscape` for an Escape that no layer takes. */
export function useEscape(onEscape: (event: KeyboardEvent) => void) {
  const call = useEffectEvent(onEscape);
  useLayoutEffect(() => enter({ openers: [], close: (_, event) => call(event as KeyboardEvent) }), []);
}

/**
 * Closes menus and questions whose records are gone. A dialog stays with what was typed in it, and so does all that
 * lies over it.
 */
export function closeMenus(): void {
  const isDialog = ({ panel, modal }: Layer) => modal && panel?.current?.getAttribute("role") === "dialog";
  const dialog = stack.findIndex(isDialog);
  const menus = dialog < 0 ? stack : stack.slice(0, dialog);
  for (const layer of menus.toReversed()) if (layer.panel) layer.close("escape", new Event("escape"));
}

const contain = (event: SyntheticEvent) => {
  event.isPropagationStopped = () => true;
};

/**
 * For the outermost element of a layer. React hands its events on to the components around the trigger, where
 * choosing from a menu would also press its row. This ends that and leaves the event to the window's listeners.
 */
export const CONTAINED = {
  onClick: contain,
  onDoubleClick: contain,
  onContextMenu: contain,
  onPointerDown: contain,
  onKeyDown: contain,
};
