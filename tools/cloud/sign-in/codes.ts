import { createHmac, randomBytes } from "node:crypto";

const LETTERS = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";
const PERIOD = 30_000;

/** A key as authenticator apps take it. */
export function newSecret(): string {
  return [...randomBytes(32)].map((byte) => LETTERS[byte % 32]).join("");
}

/** What an authenticator app with this key shows. */
export function codeOf(secret: string, at = Date.now()): string {
  const bits = [...secret].map((letter) => LETTERS.indexOf(letter).toString(2).padStart(5, "0")).join("");
  const key = Buffer.from(bits.match(/.{8}/g)!.map((byte) => Number.parseInt(byte, 2)));
  const counter = Buffer.alloc(8);
  counter.writeBigUInt64BE(BigInt(Math.floor(at / PERIOD)));
  const digest = createHmac("sha1", key).update(counter).digest();
  const number = digest.readUInt32BE(digest.at(-1)! & 15) & 0x7fffffff;
  return String(number % 1_000_000).padStart(6, "0");
}

/** Clocks differ: the code before and the one after count too. */
export function isCodeOf(secret: string, code: unknown): boolean {
  const now = Date.now();
  return [now, now - PERIOD, now + PERIOD].some((at) => codeOf(secret, at) === code);
}
