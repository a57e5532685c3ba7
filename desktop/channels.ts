/*
 * Ties the bridge's methods to channel names and derives from their signatures what may travel in
 * which direction. A method whose name starts with "on" is news for a page, one that returns a
 * promise is a question, and what remains is a wish. The desktop process sends news with "tell",
 * listens to wishes with "hear" and replies to questions with "answer"; a name of the wrong kind
 * doesn't compile.
 */
import type { DesktopBridge } from "../ui/shell/bridge.ts";
import type { Contents, Message, Shell } from "./shell.ts";

/** Pages and the desktop process say everything over these, named after what the bridge offers the pages. */
export const CHANNELS = {
  setLanguage: "tavrenly:set-language",
  onLanguageChanged: "tavrenly:language-changed",
  setTheme: "tavrenly:set-theme",
  pickFolder: "tavrenly:pick-folder",
  confirm: "tavrenly:confirm",
  floatTask: "tavrenly:float-task",
  closeTaskNote: "tavrenly:close-task-note",
  taskNotesState: "tavrenly:task-notes-state",
  toggleTaskNotes: "tavrenly:toggle-task-notes",
  onTaskNotesChanged: "tavrenly:task-notes-changed",
  taskNoteLayout: "tavrenly:task-note-layout",
  setTaskNoteLayout: "tavrenly:set-task-note-layout",
  onTaskNoteDisplayRequest: "tavrenly:task-note-display-request",
  chooseTaskNoteDisplay: "tavrenly:choose-task-note-display",
  showFloatingTask: "tavrenly:show-floating-task",
  reportTaskNote: "tavrenly:task-note-metadata",
  onTaskNoteStyle: "tavrenly:task-note-style",
  onTaskNoteTheme: "tavrenly:task-note-theme",
  onTaskNoteVersion: "tavrenly:task-note-version",
} satisfies Record<Exclude<keyof DesktopBridge, "initialTheme">, `tavrenly:${string}`>;

type Channel = keyof typeof CHANNELS;

/** What pages hear from the desktop. */
export type News = Extract<Channel, `on${string}`>;
/**
 * The inner Parameters finds the listener that the bridge's method takes, the outer one the value
 * which that listener is given.
 */
export type ValueOf<Name extends News> = Parameters<Parameters<DesktopBridge[Name]>[0]>[0];

/** What they ask of it and wait for. */
export type Question = {
  /**
   * A name whose method returns no promise becomes never, and looking the map up by Channel leaves
   * the union of the others.
   */
  [Name in Channel]: ReturnType<DesktopBridge[Name]> extends Promise<unknown> ? Name : never;
}[Channel];

/** What they tell it. */
export type Wish = Exclude<Channel, News | Question>;

/** A page may hand over anything. */
type Given<Name extends Question | Wish> = Unchecked<Parameters<DesktopBridge[Name]>>;
/**
 * Mapping over a tuple keeps its length and order, so a handler knows how many values to expect
 * but must check each one's type itself.
 */
type Unchecked<Values extends unknown[]> = { [At in keyof Values]: unknown };

export function tell<Name extends News>(
  page: Pick<Contents, "send">,
  name: Name,
  value: ValueOf<Name>,
): void {
  page.send(CHANNELS[name], value);
}

export function hear<Name extends Wish>(
  { ipcMain }: Shell,
  name: Name,
  listener: (event: Message, ...given: Given<Name>) => void,
): void {
  ipcMain.on(CHANNELS[name], listener as (event: Message, ...given: unknown[]) => void);
}

/**
 * The answer may be a plain value or a promise of it; the page gets a promise either way.
 */
export function answer<Name extends Question>(
  { ipcMain }: Shell,
  name: Name,
  answer: (
    event: Message,
    ...given: Given<Name>
  ) => Awaited<ReturnType<DesktopBridge[Name]>> | ReturnType<DesktopBridge[Name]>,
): void {
  ipcMain.handle(CHANNELS[name], answer as (event: Message, ...given: unknown[]) => unknown);
}
