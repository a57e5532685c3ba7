/*
 * Plays the shell's app object with ordinary processes and files: a lock file, a JSON list of
 * login items and shortcuts in a Start Menu folder. "introduce" has to supply the version and
 * control port before the lock is asked for, and "becomeReady" then lets those waiting for
 * readiness go on. Quitting asks the listeners and closes the windows, while exiting destroys
 * them, ends the browser, frees the lock and starts any requested successors.
 */
import { spawn, spawnSync } from "node:child_process";
import { EventEmitter, once } from "node:events";
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import type { Shell } from "../shell.ts";
import { closeBrowser } from "./browser.ts";
import { userMay } from "./contents.ts";
import { getPath, setPath } from "./folders.ts";
import { settings, shell } from "./system.ts";
import { windows } from "./windows.ts";

type LoginItem = { path: string; args: string[] };

const ready = Promise.withResolvers<void>();
let version = "";
let id = "";
let toastActivator = `{${crypto.randomUUID()}}`;
let controlPort = 0;
let isLocked = false;
let isExiting = false;
const relaunches: string[][] = [];

const lockFile = () => join(getPath("userData"), "lockfile");
const loginItems = () => join(getPath("appData"), "login-items.json");

export const app = Object.assign(new EventEmitter(), {
  getPath,
  setPath,
  getVersion: () => version,
  isPackaged: false,
  getPreferredSystemLanguages: () => settings.languages,
  setAppUserModelId(name: string) {
    id = name;
  },
  setToastActivatorCLSID(activator: string) {
    if (!/^\{[\dA-F]{8}-(?:[\dA-F]{4}-){3}[\dA-F]{12}\}$/i.test(activator)) throw new Error("Invalid CLSID");
    toastActivator = activator;
  },
  whenReady: () => ready.promise,

  /** The running one hears the arguments of this one before it has its answer. */
  requestSingleInstanceLock() {
    if (isLocked) return true;
    try {
      const port = Number(readFileSync(lockFile(), "utf8"));
      // A port of 0, or one where nobody answers with success, counts as a lock left behind, and
      // this process takes it over below.
      if (port && tell(port, { do: "start again", argv: process.argv })) return false;
    } catch {
      // Nobody holds it.
    }
    // The file holds the port at which the next start can reach this process.
    writeFileSync(lockFile(), String(controlPort));
    isLocked = true;
    return true;
  },
  releaseSingleInstanceLock() {
    // Only the holder removes the file; a process that was refused must leave the other's lock in
    // place.
    if (isLocked) rmSync(lockFile(), { force: true });
    isLocked = false;
  },

  quit() {
    if (!userMay(app, "before-quit")) return;
    // Closing may take windows out of the set, so the loop goes over a copy.
    for (const window of [...windows]) window.close();
    // One that stays open keeps the app.
    if (windows.size === 0) app.exit();
  },
  exit(code = 0) {
    isExiting = true;
    for (const window of [...windows]) window.destroy();
    // The lock and the successors wait for the browser's end, because the next process may use the
    // same profile. "finally" goes on even if closing failed.
    closeBrowser().finally(() => {
      app.releaseSingleInstanceLock();
      if (relaunches.length === 0) process.exit(code);
      startAgain();
    });
  },
  relaunch({ args }: { args: string[] }) {
    // Nothing starts yet: the arguments wait until "exit", and each call adds one more process.
    relaunches.push(args);
  },

  getLoginItemSettings({ path = process.execPath, args = [] }: Partial<LoginItem> = {}) {
    const items = readLoginItems();
    const own = items[id];
    return {
      // Whatever the entry's name is, this tells only of one that bears the app's id.
      openAtLogin: own?.path === path && own.args.join(" ") === args.join(" "),
      wasOpenedAtLogin: false,
      executableWillLaunchAtLogin: Object.values(items).some((item) => item.path === path),
    };
  },
  setLoginItemSettings({
    openAtLogin,
    name = id,
    path = process.execPath,
    args = [],
  }: {
    openAtLogin: boolean;
    name?: string;
    path?: string;
    args?: string[];
  }) {
    // The entry of this name is taken out first, so false removes it and true replaces it, while
    // the other entries stay.
    const { [name]: _, ...others } = readLoginItems();
    mkdirSync(dirname(loginItems()), { recursive: true });
    writeFileSync(loginItems(), JSON.stringify(openAtLogin ? { ...others, [name]: { path, args } } : others));
  },
}) satisfies Shell["app"];

/** Whoever waits for this process, or ends it, means those that take its place. */
async function startAgain(): Promise<void> {
  const next = relaunches.map((args) => spawn(process.execPath, args, { stdio: "inherit" }));
  for (const signal of ["SIGINT", "SIGTERM"] as const) {
    // The earlier listener would quit this app once more. Now the signal goes to the successors,
    // and this process stays until they have ended.
    process.removeAllListeners(signal).on(signal, () => {
      for (const program of next) program.kill(signal);
    });
  }
  await Promise.all(next.map((program) => once(program, "exit")));
  process.exit();
}

/**
 * Windows shows notifications only of programs in the Start Menu. The shell puts itself there with the first one, under
 * its program's name, unless it finds an entry that leads to this program's notifications.
 */
export function ensureStartMenuEntry(): void {
  const folder = join(getPath("appData"), "Microsoft/Windows/Start Menu/Programs");
  const entry = join(folder, `${basename(process.execPath)}.lnk`);
  const own = { appUserModelId: id, toastActivatorClsid: toastActivator };
  const known = existsSync(entry) ? shell.readShortcutLink(entry) : null;
  // Both ids must match. The activator is random until setToastActivatorCLSID is called, so
  // without that call an entry from an earlier run is written anew.
  if (known?.appUserModelId === id && known.toastActivatorClsid === toastActivator) return;
  mkdirSync(folder, { recursive: true });
  shell.writeShortcutLink(entry, "create", { ...own, target: process.execPath });
}

export function readLoginItems(): Record<string, LoginItem> {
  try {
    return JSON.parse(readFileSync(loginItems(), "utf8"));
  } catch {
    // A missing or unreadable list counts as an empty one.
    return {};
  }
}

function tell(port: number, press: object): boolean {
  // The caller needs its answer at once, but fetch is asynchronous. So a second process sends the
  // request and spawnSync waits for its exit code: 0 for a successful response, 1 for anything
  // else.
  const request = `fetch("http://127.0.0.1:${port}", {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: process.argv[1],
  }).then(({ ok }) => process.exit(ok ? 0 : 1), () => process.exit(1))`;
  const node = join(import.meta.dirname, "../../node_modules/node/bin/node");
  return spawnSync(node, ["-e", request, JSON.stringify(press)]).status === 0;
}

/** Called once the app's main script has loaded. */
export function becomeReady(): void {
  // The main script may have called "exit" while loading; then readiness is never told.
  if (isExiting) return;
  for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, app.quit);
  ready.resolve();
}

export function introduce(shown: { version: string; controlPort: number; isPackaged: boolean }): void {
  ({ version, controlPort, isPackaged: app.isPackaged } = shown);
}
