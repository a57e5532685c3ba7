import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import {
  copyFileSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";

const PREFIX = "tavrenly-encrypted-v1:";
const CIPHER = "aes-256-gcm";
const IV_BYTES = 12;
const TAG_BYTES = 16;

/** The desktop app keeps the key in the system's keychain and hands it over; without it files are plain. */
function dataKey(): Buffer | null {
  const key = Buffer.from(process.env.OMBRISK_DATA_KEY ?? "", "base64");
  return key.length === 32 ? key : null;
}

/** Whether the files of secrets and of this computer's choices are encrypted. */
export const encryptedAtRest = (): boolean => dataKey() !== null;

/** The value kept in the file; null when there is none, or one that had to be set aside under another name. */
export function readSecureJson(path: string): unknown {
  const text = readIfThere(path);
  if (text === null) return null;
  const key = dataKey();
  if (!text.startsWith(PREFIX)) {
    if (!key) return parsePlain(text, basename(path));
    setAside(path, "unencrypted");
    return null;
  }
  if (!key) {
    const name = basename(path);
    // The desktop app has started this server, and had no key to give.
    throw new Error(
      process.env.OMBRISK_UI_SECRET
        ? `${name} can't be opened: this computer's keychain isn't available. Start Tavrenly again.`
        : `${name} is encrypted and only the Tavrenly desktop app can open it.`,
    );
  }
  try {
    return JSON.parse(decrypted(text.slice(PREFIX.length), key, basename(path)));
  } catch {
    setAside(path, "unreadable");
    return null;
  }
}

function parsePlain(text: string, name: string): unknown {
  try {
    return JSON.parse(text);
  } catch (failure) {
    throw Object.assign(failure as SyntaxError, {
      message: `${name} is damaged. Stop Tavrenly and move this file away to begin with new settings; your plan stays.`,
    });
  }
}

export function writeSecureJson(path: string, value: unknown): void {
  const text = JSON.stringify(value);
  const key = dataKey();
  writeWhole(path, key ? PREFIX + encrypted(text, key, basename(path)) : text);
}

/** Replaces the file: a reader sees the old content or the new one, also after a power cut. */
export function writeWhole(path: string, content: string | Buffer): void {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  const unfinished = `${path}.${process.pid}.tmp`;
  try {
    writeFileSync(unfinished, content, { mode: 0o600, flush: true });
    replaceFile(unfinished, path);
  } catch (failure) {
    // On a full disk it would take the last room.
    rmSync(unfinished, { force: true });
    throw failure;
  }
}

/** Removes what servers that were killed had begun to write in the folder. The owner's token may be in it. */
export function removeUnfinished(folder: string): void {
  if (!existsSync(folder)) return;
  for (const name of readdirSync(folder)) {
    const [, writer] = /\.(\d+)\.tmp(?:-journal)?$/.exec(name) ?? [];
    if (writer && !runs(Number(writer))) rmSync(join(folder, name), { recursive: true, force: true });
  }
}

/** This process has begun nothing yet, whatever an earlier one with its number did. */
function runs(processId: number): boolean {
  if (processId === process.pid) return false;
  try {
    return process.kill(processId, 0);
  } catch (failure) {
    return (failure as NodeJS.ErrnoException).code !== "ESRCH";
  }
}

export function removeFile(path: string): void {
  rmSync(path, { force: true });
}

/** Removes files that nothing refers to any more. One that another program holds stays, the others go. */
export function removeLeftovers(paths: string[]): void {
  for (const path of paths) {
    try {
      removeFile(path);
    } catch (failure) {
      console.error(`[ombrisk] ${path} couldn't be removed`, failure);
    }
  }
}

/**
 * Gives a file a second name: whoever removes one of them leaves the other. Only for files that are never changed in
 * place. One that is gone stays gone. It answers how to take that back.
 */
export function nameTwice(path: string, other: string): () => void {
  if (!existsSync(path) || existsSync(other)) return () => {};
  const takeBack = () => removeLeftovers([other]);
  try {
    linkSync(path, other);
  } catch {
    // Some disks know no links.
    try {
      copyFileSync(path, other);
    } catch (failure) {
      takeBack();
      throw failure;
    }
  }
  return takeBack;
}

const HELD = ["EPERM", "EACCES", "EBUSY"];
const pause = new Int32Array(new SharedArrayBuffer(4));

/** Windows refuses while another program, mostly a virus scanner, holds a file: it is soon done. */
function onceFree<T>(work: () => T): T {
  for (let wait = 1; wait < 500; wait *= 2) {
    try {
      return work();
    } catch (error) {
      if (!HELD.includes((error as NodeJS.ErrnoException).code ?? "")) throw error;
      Atomics.wait(pause, 0, 0, wait);
    }
  }
  return work();
}

/** Gives a file another name, in place of the file that has it. */
export function replaceFile(newFile: string, path: string): void {
  onceFree(() => renameSync(newFile, path));
}

/**
 * The file's text, or null when there is no such file. One that is there but can't be read now must not count as
 * missing: the next write would replace it.
 */
export const readIfThere = (path: string): string | null => bytesIfThere(path)?.toString("utf8") ?? null;

export function bytesIfThere(path: string): Buffer | null {
  try {
    return onceFree(() => readFileSync(path));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    throw error;
  }
}

function setAside(path: string, why: "unencrypted" | "unreadable"): void {
  replaceFile(path, `${path}.${why}-${Date.now()}`);
}

/** The file's name is part of what is sealed, so a file doesn't open in another one's place. */
function encrypted(text: string, key: Buffer, name: string): string {
  const iv = randomBytes(IV_BYTES);
  const cipher = createCipheriv(CIPHER, key, iv).setAAD(Buffer.from(name));
  const body = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
  return Buffer.concat([iv, cipher.getAuthTag(), body]).toString("base64");
}

function decrypted(base64: string, key: Buffer, name: string): string {
  const sealed = Buffer.from(base64, "base64");
  const iv = sealed.subarray(0, IV_BYTES);
  const tag = sealed.subarray(IV_BYTES, IV_BYTES + TAG_BYTES);
  const decipher = createDecipheriv(CIPHER, key, iv, { authTagLength: TAG_BYTES });
  decipher.setAAD(Buffer.from(name)).setAuthTag(tag);
  const body = sealed.subarray(IV_BYTES + TAG_BYTES);
  return Buffer.concat([decipher.update(body), decipher.final()]).toString("utf8");
}
