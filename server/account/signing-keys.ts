import { createPublicKey, type JsonWebKey, verify } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import { readJson, recordOf } from "../domain/json.ts";
import { processWide } from "../process/process-wide.ts";
import { NotSignedIn, UNVERIFIED } from "./not-signed-in.ts";

type SigningKey = JsonWebKey & { kid: string };

/** In milliseconds. */
const HOLD = 60_000;
const LONGEST_ANSWER = 10_000;
const PATIENCE = 1000;

/**
 * The keys that sign the service's tokens, none with the older shared secret. They hardly ever change: those read last go
 * on holding while the service gives none. Raises as long as there are none to go by.
 */
export async function signingKeys(address: string, headers?: HeadersInit): Promise<SigningKey[]> {
  const held = processWide(`signing-keys ${address}`, () => ({
    keys: null as SigningKey[] | null,
    readAt: 0,
  }));
  if (held.keys && Date.now() - held.readAt < HOLD) return held.keys;
  // Whoever asks meanwhile goes by the old ones.
  held.readAt = Date.now();
  const reading = read(address, headers).then((keys) => {
    held.keys = keys ?? held.keys;
  });
  await (held.keys ? Promise.race([reading, sleep(PATIENCE)]) : reading);
  if (!held.keys) throw new NotSignedIn(UNVERIFIED);
  return held.keys;
}

async function read(address: string, headers?: HeadersInit): Promise<SigningKey[] | null> {
  try {
    const answer = await fetch(address, { headers, signal: AbortSignal.timeout(LONGEST_ANSWER) });
    const keys = answer.ok && recordOf(readJson(await answer.text()))?.keys;
    return Array.isArray(keys) ? keys : null;
  } catch {
    return null;
  }
}

const decode = (part = "") => Buffer.from(part, "base64url");

/** Whether one of the keys has signed the token, however long ago. */
export function isSigned(token: string, keys: SigningKey[]): boolean {
  const [header, claims, signature] = token.split(".");
  const id = recordOf(readJson(decode(header).toString()))?.kid;
  const key = keys.find(({ kid }) => kid === id);
  if (!key) return false;
  const signer = { key: createPublicKey({ key, format: "jwk" }), dsaEncoding: "ieee-p1363" } as const;
  return verify("sha256", Buffer.from(`${header}.${claims}`), signer, decode(signature));
}
