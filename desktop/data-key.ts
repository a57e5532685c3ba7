import { randomBytes } from "node:crypto";
import { join } from "node:path";
import { bytesIfThere, replaceFile, writeWhole } from "../server/device/protected-files.ts";
import type { Shell } from "./shell.ts";

/**
 * The key that the server's secret files are encrypted with. The system's keychain guards it; null when there is none.
 * Only a key that can't be decrypted is replaced: sign-in, tokens and folders are lost with it.
 */
export function dataKey(keychain: Shell["safeStorage"], folder: string): string | null {
  if (!keychain.isEncryptionAvailable()) return null;
  const file = join(folder, "data-key.bin");
  const stored = bytesIfThere(file);
  if (stored) {
    try {
      return keychain.decryptString(stored);
    } catch {
      replaceFile(file, `${file}.unreadable-${Date.now()}`);
    }
  }
  const key = randomBytes(32).toString("base64");
  writeWhole(file, keychain.encryptString(key));
  return key;
}
