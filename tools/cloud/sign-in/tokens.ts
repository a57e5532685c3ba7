import {
  createHash,
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  type KeyObject,
  sign,
  verify,
} from "node:crypto";
import type { PGlite } from "@electric-sql/pglite";

export interface Claims {
  sub: string;
  role: string;
  email: string;
  session_id: string;
  aal: string;
  amr: { method: string; timestamp: number }[];
  exp: number;
  client_id?: string;
}

/** Access tokens: who holds one is who it says, until it expires. */
export class Tokens {
  readonly #key: KeyObject;
  /** Clients keep a key by its name, also when this process goes on with another service. */
  readonly #id: string;

  private constructor(key: KeyObject) {
    this.#key = key;
    const spki = createPublicKey(key).export({ type: "spki", format: "der" });
    this.#id = createHash("sha256").update(spki).digest("base64url");
  }

  /** The key lies in the database: a service that starts again on its old plan knows the tokens it has given. */
  static async of(database: PGlite): Promise<Tokens> {
    const { privateKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
    const fresh = privateKey.export({ type: "pkcs8", format: "pem" });
    await database.query(
      "insert into auth.signing_keys (pem) select $1 where not exists (select from auth.signing_keys)",
      [fresh],
    );
    const { rows } = await database.query<{ pem: string }>("select pem from auth.signing_keys");
    return new Tokens(createPrivateKey(rows[0]!.pem));
  }

  /** With it a client checks tokens by itself. */
  get publicKeys() {
    const key = createPublicKey(this.#key).export({ format: "jwk" });
    return { keys: [{ ...key, kid: this.#id, alg: "ES256", use: "sig", key_ops: ["verify"] }] };
  }

  sign(claims: object): string {
    const parts = [{ alg: "ES256", typ: "JWT", kid: this.#id }, claims];
    const signed = parts.map((part) => Buffer.from(JSON.stringify(part)).toString("base64url")).join(".");
    const signature = sign("sha256", Buffer.from(signed), { key: this.#key, dsaEncoding: "ieee-p1363" });
    return `${signed}.${signature.toString("base64url")}`;
  }

  read(token: string): Claims | "invalid" {
    const [header = "", payload = "", signature = ""] = token.split(".");
    const genuine = verify(
      "sha256",
      Buffer.from(`${header}.${payload}`),
      { key: createPublicKey(this.#key), dsaEncoding: "ieee-p1363" },
      Buffer.from(signature, "base64url"),
    );
    if (!genuine) return "invalid";
    const claims: Claims = JSON.parse(Buffer.from(payload, "base64url").toString());
    return claims.exp > Date.now() / 1000 ? claims : "invalid";
  }
}
