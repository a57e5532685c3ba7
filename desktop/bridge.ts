/*
 * Builds the one object that a page gets of the desktop process and puts it on the page's global
 * scope. Wishes leave with "send" and bring nothing back, questions leave with "invoke" and return
 * a promise, and news reaches a page's listener only after its check. The channel names come from
 * the table that the desktop process uses too, so both ends stay in step.
 */
import { contextBridge, ipcRenderer } from "electron";
import type { DesktopBridge } from "../ui/shell/bridge.ts";
import { CHANNELS, type News, type Question, type ValueOf, type Wish } from "./channels.ts";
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
  <Name extends News>(name: Name, isValid: (value: unknown) => value is ValueOf<Name>) =>
  (listener: (value: ValueOf<Name>) => void) => {
    const hear = (_event: unknown, value: unknown) => {
      // A value that fails its check is dropped without a word: the language "de" would not reach
      // the listener.
      if (isValid(value)) listener(value);
    };
    ipcRenderer.on(CHANNELS[name], hear);
    // Each subscription has its own "hear", so this ends just the one it was returned for, even if
    // the same listener was given twice.
    return () => {
      ipcRenderer.off(CHANNELS[name], hear);
    };
  };

const say = <Name extends Wish>(name: Name, ...given: Parameters<DesktopBridge[Name]>) =>
  ipcRenderer.send(CHANNELS[name], ...given);

const ask =
  <Name extends Question>(name: Name) =>
  (...given: Parameters<DesktopBridge[Name]>) =>
    ipcRenderer.invoke(CHANNELS[name], ...given);

const bridge = {
  setLanguage(language) {
    if (isLanguage(language)) say("setLanguage", language);
  },
  onLanguageChanged: listen("onLanguageChanged", isLanguage),
  initialTheme: process.argv.includes("--tavrenly-theme=light") ? "light" : "dark",
  setTheme(theme, preference) {
    // Any preference but "system" gives way to the theme: "dark" with no preference goes out as
    // "dark", "dark".
    if (isTheme(theme)) say("setTheme", theme, preference === "system" ? "system" : theme);
  },
  pickFolder: (near) => ask("pickFolder")(typeof near === "string" ? near : null),
  confirm: ask("confirm"),
  floatTask: ask("floatTask"),
  closeTaskNote: ask("closeTaskNote"),
  taskNotesState: ask("taskNotesState"),
  toggleTaskNotes: ask("toggleTaskNotes"),
  taskNoteLayout: ask("taskNoteLayout"),
  chooseTaskNoteDisplay: ask("chooseTaskNoteDisplay"),
  onTaskNoteDisplayRequest: listen("onTaskNoteDisplayRequest", isDisplayRequest),
  setTaskNoteLayout: ask("setTaskNoteLayout"),
  reportTaskNote: (report) => say("reportTaskNote", report),
  onTaskNoteStyle: listen("onTaskNoteStyle", isNoteStyle),
  onTaskNoteTheme: listen("onTaskNoteTheme", isNoteTheme),
  onTaskNotesChanged: listen("onTaskNotesChanged", isNotesState),
  showFloatingTask: ask("showFloatingTask"),
  onTaskNoteVersion: listen("onTaskNoteVersion", isNoteVersion),
} satisfies DesktopBridge;

contextBridge.exposeInMainWorld("tavrenlyDesktop", bridge);
