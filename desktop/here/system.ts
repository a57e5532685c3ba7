import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { EventEmitter } from "node:events";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Bounds, Display, Shell, Shortcut } from "../shell.ts";
import { getPath } from "./folders.ts";

/** What the user has set on this computer. A test gives its own in the variable below, and changes them as it runs. */
export const settings = {
  displays: [display(1, { x: 0, y: 0, width: 1920, height: 1080 })],
  theme: "dark" as "dark" | "light",
  reducedMotion: false,
  keychain: true,
  languages: ["en-GB", "pl-PL"],
  /** Several versions of the shell forgot to say that a hidden window is "ready-to-show". */
  tellsReady: true,
  ...(JSON.parse(process.env.TAVRENLY_STAND_IN_SETTINGS ?? "{}") as object),
};

/** Hears of "preferences" that pages follow. */
export const changes = new EventEmitter().setMaxListeners(0);

export function passTime(seconds: number): void {
  const before = performance.now.bind(performance);
  performance.now = () => before() + seconds * 1000;
}

function display(id: number, bounds: Bounds): Display {
  const taskbar = 40;
  const workArea = { ...bounds, height: bounds.height - taskbar };
  return { id, label: `Display ${id}`, bounds, workArea, scaleFactor: 1 };
}

export const screen = Object.assign(new EventEmitter(), {
  getAllDisplays: () => settings.displays,
  getPrimaryDisplay: () => settings.displays[0]!,
  /** The one that shows most of it, else the nearest. */
  getDisplayMatching(bounds: Bounds) {
    if (![bounds.x, bounds.y, bounds.width, bounds.height].every(Number.isInteger)) {
      throw new TypeError("Error processing argument at index 0, conversion failure from #<Object>");
    }
    return settings.displays.toSorted(
      (a, b) =>
        shared(b.bounds, bounds) - shared(a.bounds, bounds) || gap(a.bounds, bounds) - gap(b.bounds, bounds),
    )[0]!;
  },
}) satisfies Shell["screen"];

function shared(a: Bounds, b: Bounds): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return Math.max(0, width) * Math.max(0, height);
}

const gap = (a: Bounds, b: Bounds) =>
  Math.hypot(a.x + a.width / 2 - b.x - b.width / 2, a.y + a.height / 2 - b.y - b.height / 2);

let themeSource: Shell["nativeTheme"]["themeSource"] = "system";

export const nativeTheme: Shell["nativeTheme"] = {
  get themeSource() {
    return themeSource;
  },
  set themeSource(source) {
    themeSource = source;
    changes.emit("preferences");
  },
};

export const colorScheme = () => (themeSource === "system" ? settings.theme : themeSource);

export const systemPreferences: Shell["systemPreferences"] = {
  getAnimationSettings: () => ({ prefersReducedMotion: settings.reducedMotion }),
};

/** Only this user of this computer can decrypt: the key lies where Windows has it, outside of every app's profile. */
export const safeStorage: Shell["safeStorage"] = {
  isEncryptionAvailable: () => settings.keychain,
  encryptString(text) {
    const nonce = randomBytes(12);
    const cipher = createCipheriv("aes-256-gcm", keychainKey(), nonce);
    const encrypted = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
    return Buffer.concat([nonce, cipher.getAuthTag(), encrypted]);
  },
  decryptString(encrypted) {
    const decipher = createDecipheriv("aes-256-gcm", keychainKey(), encrypted.subarray(0, 12));
    decipher.setAuthTag(encrypted.subarray(12, 28));
    return Buffer.concat([decipher.update(encrypted.subarray(28)), decipher.final()]).toString("utf8");
  },
};

function keychainKey(): Buffer {
  if (!settings.keychain) throw new Error("Encryption is not available.");
  const file = join(getPath("appData"), "Microsoft", "Protect", "key");
  try {
    return readFileSync(file);
  } catch {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, randomBytes(32), { mode: 0o600 });
    return readFileSync(file);
  }
}

/** Addresses and files that were handed to the system. */
export const opened: string[] = [];

export const shell: Shell["shell"] = {
  async openExternal(url) {
    opened.push(url);
  },
  async openPath(path) {
    opened.push(path);
    return "";
  },
  readShortcutLink: (path) => JSON.parse(readFileSync(path, "utf8")),
  writeShortcutLink(path, operation, shortcut) {
    try {
      const before: Shortcut | object = operation === "update" ? shell.readShortcutLink(path) : {};
      writeFileSync(path, JSON.stringify({ ...before, ...shortcut }, null, 2));
      return true;
    } catch {
      return false;
    }
  },
};
