import { createPublicKey, type JsonWebKey, verify } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import { readJson, recordOf } from "../domain/json.ts";
import { processWide } from "../process/process-wide.ts";
import { NotSignedIn, UNVERIFIED } from "./not-signed-in.ts";
import { supabaseConfig } from "./service.ts";
import { headerOf } from "./token.ts";

type SigningKey = JsonWebKey & { kid: string };

/** In milliseconds. */
const HOLD = 60_000;
const LONGEST_ANSWER = 10_000;
const PATIENCE = 1000;

const project = () =>
  processWide(`signing-keys ${supabaseConfig().url}`, () => ({
    keys: null as SigningKey[] | null,
    readAt: 0,
    signers: new Set<unknown>(),
  }));

/**
 * The keys that sign the service's tokens, none with the older shared secret. They hardly ever change: those read last go
 * on holding while the service gives none. Raises as long as there are none to go by.
 */
export async function signingKeys(): Promise<SigningKey[]> {
  const held = project();
  if (held.keys && Date.now() - held.readAt < HOLD) return held.keys;
  // Whoever asks meanwhile goes by the old ones.
  held.readAt = Date.now();
  const reading = read().then((keys) => {
    held.keys = keys ?? held.keys;
  });
  await (held.keys ? Promise.race([reading, sleep(PATIENCE)]) : reading);
  if (!held.keys) throw new NotSignedIn(UNVERIFIED);
  return held.keys;
}

async function read(): Promise<SigningKey[] | null> {
  const { url, key } = supabaseConfig();
  try {
    const answer = await fetch(`${url}/auth/v1/.well-known/jwks.json`, {
      headers: { apikey: key },
      signal: AbortSignal.timeout(LONGEST_ANSWER),
    });
    const keys = answer.ok && recordOf(readJson(await answer.text()))?.keys;
    return Array.isArray(keys) ? keys : null;
  } catch {
    return null;
  }
}

/** What a token says it was signed with: a key by its id, or the older secret, whatever that is called. */
function signerOf(token: string): unknown {
  const { alg, kid } = headerOf(token) ?? {};
  return String(alg).startsWith("HS") ? "secret" : kid;
}

/** Takes note of what the service has signed a new token with. Its list of keys can lag behind by minutes. */
export function noteSigner(token: string): void {
  project().signers.add(signerOf(token));
}

/**
 * Whether none of the project's keys has signed the token, however long ago. Only the service can tell of what it has
 * signed with and doesn't list.
 */
export async function isMadeUp(token: string): Promise<boolean> {
  const held = project();
  // Most are genuine, and needn't wait for keys that are read anew.
  if (isSigned(token, held.keys ?? []) ?? held.signers.has(signerOf(token))) return false;
  const keys = await signingKeys();
  return !(isSigned(token, keys) ?? keys.length === 0);
}

/** Null when none of these keys is the one that it names. */
function isSigned(token: string, keys: SigningKey[]): boolean | null {
  const [header, claims, signature] = token.split(".");
  const key = keys.find(({ kid }) => kid === headerOf(token)?.kid);
  if (!key) return null;
  const signer = { key: createPublicKey({ key, format: "jwk" }), dsaEncoding: "ieee-p1363" } as const;
  return verify(
    "sha256",
    Buffer.from(`${header}.${claims}`),
    signer,
    Buffer.from(signature ?? "", "base64url"),
  );
}
