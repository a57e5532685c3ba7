import { contextBridge, ipcRenderer } from "electron";
import type { DesktopBridge } from "../ui/shell/bridge.ts";
import {
  isDisplayRequest,
  isLanguage,
  isNoteStyle,
  isNotesState,
  isNoteTheme,
  isNoteVersion,
  isTheme,
} from "./choices.ts";

/** Hands the page each message that is what it should be. */
const listen =
  <Value>(channel: string, isValid: (value: unknown) => value is Value) =>
  (listener: (value: Value) => void) => {
    const hear = (_event: unknown, value: unknown) => {
      if (isValid(value)) listener(value);
    };
    ipcRenderer.on(channel, hear);
    return () => {
      ipcRenderer.off(channel, hear);
    };
  };

const bridge = {
  setLanguage(language) {
    if (isLanguage(language)) ipcRenderer.send("tavrenly:set-language", language);
  },
  onLanguageChanged: listen("tavrenly:language-changed", isLanguage),
  initialTheme: process.argv.includes("--tavrenly-theme=light") ? "light" : "dark",
  setTheme(theme, preference) {
    if (!isTheme(theme)) return;
    ipcRenderer.send("tavrenly:set-theme", theme, preference === "system" ? "system" : theme);
  },
  pickFolder: (near) => ipcRenderer.invoke("tavrenly:pick-folder", typeof near === "string" ? near : null),
  floatTask: (id, scope, createdAt) => ipcRenderer.invoke("tavrenly:float-task", id, scope, createdAt),
  closeTaskNote: () => ipcRenderer.invoke("tavrenly:close-task-note"),
  taskNotesState: () => ipcRenderer.invoke("tavrenly:task-notes-state"),
  toggleTaskNotes: () => ipcRenderer.invoke("tavrenly:toggle-task-notes"),
  taskNoteLayout: () => ipcRenderer.invoke("tavrenly:task-note-layout"),
  chooseTaskNoteDisplay: (requestId, answer) =>
    ipcRenderer.invoke("tavrenly:choose-task-note-display", requestId, answer),
  onTaskNoteDisplayRequest: listen("tavrenly:task-note-display-request", isDisplayRequest),
  setTaskNoteLayout: (change) => ipcRenderer.invoke("tavrenly:set-task-note-layout", change),
  reportTaskNote: (report) => ipcRenderer.send("tavrenly:task-note-metadata", report),
  onTaskNoteStyle: listen("tavrenly:task-note-style", isNoteStyle),
  onTaskNoteTheme: listen("tavrenly:task-note-theme", isNoteTheme),
  onTaskNotesChanged: listen("tavrenly:task-notes-changed", isNotesState),
  showFloatingTask: (href) => ipcRenderer.invoke("tavrenly:show-floating-task", href),
  onTaskNoteVersion: listen("tavrenly:task-note-version", isNoteVersion),
} satisfies DesktopBridge;

contextBridge.exposeInMainWorld("tavrenlyDesktop", bridge);
