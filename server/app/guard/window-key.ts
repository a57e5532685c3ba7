import { createHash, createHmac, randomBytes, timingSafeEqual } from "node:crypto";
import { join } from "node:path";
import { dataDir } from "../../device/data-dir.ts";
import { readIfThere, writeWhole } from "../../device/protected-files.ts";

/** The cookie of the planner's own window and the header of the desktop process: both carry the window key. */
export const UI_COOKIE = "tn_ui";
export const UI_HEADER = "x-tavrenly-ui";

const SHORTEST_KEY = 32;

function keyOfApp(): string | null {
  const key = process.env.OMBRISK_UI_SECRET ?? "";
  return key.length >= SHORTEST_KEY ? key : null;
}

/** Whether the desktop app started this server and gave it the window key of its run. */
export const startedByApp = () => keyOfApp() !== null;

/** The key that a request from the planner's own window carries; a server started by hand keeps one in a file. */
export function uiKey(): string {
  return keyOfApp() ?? keyInFile() ?? newKeyFile();
}

const keyFile = () => join(dataDir(), "ui-key");

function keyInFile(): string | null {
  const key = readIfThere(keyFile())?.trim() ?? "";
  return key.length >= SHORTEST_KEY ? key : null;
}

function newKeyFile(): string {
  const key = randomBytes(32).toString("base64url");
  writeWhole(keyFile(), key);
  return key;
}

const digest = (text: string) => createHash("sha256").update(text).digest();

/** Whether `presented` is the window key. Digests have one length, so the time taken tells nothing about the key. */
export function isUiKey(presented: string | null | undefined): boolean {
  return !!presented && timingSafeEqual(digest(presented), digest(uiKey()));
}

/** Shows who knows the window key that this server knows it too, without telling the key. */
export const proofFor = (nonce: string) => createHmac("sha256", uiKey()).update(nonce).digest("hex");

/**
 * The host under which a browser opens the planner of a server started by hand. It leads to this computer by itself, and
 * only who is told the key learns it: browsers send the key's cookie to every port of a host, whatever answers there.
 */
export function browserHost(): string {
  // By another hash than the proofs, which anybody may ask for.
  const name = createHmac("sha512", uiKey()).update("host").digest("hex").slice(0, 16);
  return `tavrenly-${name}.localhost`;
}

/** The key that a request carries. A cookie is looked at first and decides alone, even when it is wrong. */
export function presentedKey(headers: Headers): string | null {
  const cookie = /(?:^|;)\s*tn_ui=([^;]*)/.exec(headers.get("cookie") ?? "");
  return cookie ? (cookie[1] ?? "") : headers.get(UI_HEADER);
}
