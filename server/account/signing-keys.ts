import { createPublicKey, type JsonWebKey, verify } from "node:crypto";
import { readJson, recordOf } from "../domain/json.ts";
import { processWide } from "../process/process-wide.ts";
import { NotSignedIn, UNVERIFIED } from "./not-signed-in.ts";

type SigningKey = JsonWebKey & { kid: string };

/** In milliseconds. */
const HOLD = 60_000;
const FIRST_PATIENCE = 10_000;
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
  const signal = AbortSignal.timeout(held.keys ? PATIENCE : FIRST_PATIENCE);
  const answer = await fetch(address, { headers, signal }).then(
    async (response) => (response.ok ? recordOf(readJson(await response.text())) : null),
    () => null,
  );
  if (Array.isArray(answer?.keys)) held.keys = answer.keys;
  if (!held.keys) throw new NotSignedIn(UNVERIFIED);
  return held.keys;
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
