/*
 * Runs dataKey on real temporary folders with a keychain that merely puts its seal before the
 * text. Covered are a missing keychain, a key read again, a key sealed by another keychain and a
 * file that can't be read at all.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { dataKey } from "./data-key.ts";

/** A keychain that opens only what it has sealed. */
const keychain = (seal: string) => ({
  isEncryptionAvailable: () => seal !== "",
  encryptString: (text: string) => Buffer.from(seal + text),
  decryptString(sealed: Buffer) {
    if (!sealed.toString().startsWith(seal)) throw new Error("Sealed by somebody else");
    return sealed.toString().slice(seal.length);
  },
});

test("the key lasts, and one that can't be opened is set aside", () => {
  const folder = join(mkdtempSync(join(tmpdir(), "key-")), "data");
  expect(dataKey(keychain(""), folder)).toBeNull();
  const key = dataKey(keychain("mine:"), folder)!;
  // The key is base64 text, so its length is checked in decoded bytes.
  expect(Buffer.from(key, "base64")).toHaveLength(32);
  expect(dataKey(keychain("mine:"), folder)).toBe(key);

  expect(dataKey(keychain("other:"), folder)).not.toBe(key);
  const aside = readdirSync(folder).find((name) => /^data-key\.bin\.unreadable-\d+$/.test(name))!;
  // The old file is moved as it was, still sealed, so its first keychain could open it again.
  expect(readFileSync(join(folder, aside), "utf8")).toBe(`mine:${key}`);
});

test("a key that can't be read now stays, and nothing starts without it", () => {
  const folder = mkdtempSync(join(tmpdir(), "key-"));
  // A folder in the file's place makes reading fail, which is a different case from a missing file
  // or a failed decryption.
  mkdirSync(join(folder, "data-key.bin"));
  expect(() => dataKey(keychain("mine:"), folder)).toThrow();
  expect(readdirSync(folder)).toEqual(["data-key.bin"]);
});
