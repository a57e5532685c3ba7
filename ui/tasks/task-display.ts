import { useSyncExternalStore } from "react";
import { listen, send } from "../shell/events.ts";
import { DEFAULT_DISPLAY, displayOf, type TaskDisplay } from "./task-groups.ts";

/* The display choice that all task lists share, in every window. */

const KEY = "tavrenly:task-display";

let last = { text: null as string | null, display: DEFAULT_DISPLAY };

function read(): TaskDisplay {
  let text = null;
  try {
    text = localStorage.getItem(KEY);
  } catch {
    // Without storage the default holds.
  }
  // Lists draw again only when the display is another object.
  if (text !== last.text) last = { text, display: displayOf(text) };
  return last.display;
}

function subscribe(changed: () => void): () => void {
  const onStorage = ({ key }: StorageEvent) => {
    if (key === KEY || key === null) changed();
  };
  const stopListening = listen("tavrenly:task-display", changed);
  window.addEventListener("storage", onStorage);
  return () => {
    stopListening();
    window.removeEventListener("storage", onStorage);
  };
}

export function chooseDisplay({ group, order }: TaskDisplay): void {
  try {
    localStorage.setItem(KEY, JSON.stringify({ group, order }));
  } catch {
    // As when reading.
  }
  send("tavrenly:task-display");
}

export const useTaskDisplay = () => useSyncExternalStore(subscribe, read, () => DEFAULT_DISPLAY);
