import { useSyncExternalStore } from "react";
import { recordOf } from "../../server/domain/json.ts";
import { listen, send } from "./events.ts";

/** How the user left the column, kept in the browser and shared by its windows. */
export type SidebarState = { width: number; hidden: boolean };

const KEY = "tavrenly:sidebar";
export const DEFAULT_SIDEBAR: SidebarState = { width: 240, hidden: false };

export const clampSidebarWidth = (width: number) => Math.round(Math.min(480, Math.max(200, width)));

function clean(text: string | null): SidebarState {
  let stored: Record<string, unknown> | null = null;
  try {
    stored = recordOf(JSON.parse(text ?? ""));
  } catch {
    // As if nothing was stored.
  }
  return {
    width: typeof stored?.width === "number" ? clampSidebarWidth(stored.width) : DEFAULT_SIDEBAR.width,
    hidden: stored?.hidden === true,
  };
}

function readText(): string | null {
  try {
    return localStorage.getItem(KEY);
  } catch {
    return null;
  }
}

/** The same object while the stored text stays, so that nothing is drawn again. */
let read: { text: string | null; state: SidebarState } = { text: null, state: DEFAULT_SIDEBAR };

export function readSidebarState(): SidebarState {
  const text = readText();
  if (text !== read.text) read = { text, state: clean(text) };
  return read.state;
}

export function writeSidebarState(change: Partial<SidebarState>): void {
  const state = { ...readSidebarState(), ...change };
  try {
    localStorage.setItem(KEY, JSON.stringify(state));
  } catch {
    // It holds until the page is loaded again.
  }
  read = { text: readText(), state };
  send("tavrenly:sidebar");
}

function subscribe(changed: () => void): () => void {
  const onStorage = ({ key }: StorageEvent) => key === KEY && changed();
  const stopListening = listen("tavrenly:sidebar", changed);
  window.addEventListener("storage", onStorage);
  return () => {
    stopListening();
    window.removeEventListener("storage", onStorage);
  };
}

export const useSidebarState = () => useSyncExternalStore(subscribe, readSidebarState, () => DEFAULT_SIDEBAR);
