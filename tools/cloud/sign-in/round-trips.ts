import { createHash, randomBytes } from "node:crypto";
import { type Answer, Refusal } from "../exchange.ts";
import type { Method } from "./sessions.ts";

/** Somebody who left the planner for an e-mailed link or for Google, on the way back to it. */
interface Traveller {
  userId: string;
  method: Method;
  /** Made of a secret that only the client knows which began this. */
  challenge: string;
}

export interface Mail {
  to: string;
  about: "signup" | "recovery";
  link: string;
}

/** Where a planner on a computer waits for the browser. */
const ON_A_COMPUTER = /^http:\/\/127\.0\.0\.1:\d+\/auth\/callback$/;

export class RoundTrips {
  readonly mailbox: Mail[] = [];
  /** The project's own address, where the hosted planner is. */
  site = "http://127.0.0.1:4319/";
  /** The sign-in service's own address. */
  readonly url: string;
  readonly #onMail: (mail: Mail) => void;
  readonly #links = new Map<string, Traveller>();
  readonly #codes = new Map<string, Traveller>();

  constructor(url: string, onMail: (mail: Mail) => void) {
    this.url = url;
    this.#onMail = onMail;
  }

  mail(to: string, about: Mail["about"], traveller: Traveller, returnTo: string | null) {
    const token = randomBytes(20).toString("hex");
    this.#links.set(token, traveller);
    const query = new URLSearchParams({ token, type: about, redirect_to: returnTo ?? this.site });
    const mail = { to, about, link: `${this.url}/verify?${query}` };
    this.mailbox.push(mail);
    this.#onMail(mail);
  }

  /** Whoever opens an e-mailed link. It works once. */
  opened(link: string | null): Traveller | undefined {
    return take(this.#links, link);
  }

  back(traveller: Traveller | undefined, returnTo: string | null): Answer {
    const address = new URL(returnTo && this.#knows(returnTo) ? returnTo : this.site);
    const code = randomBytes(16).toString("hex");
    if (traveller) this.#codes.set(code, traveller);
    const news = traveller
      ? { code }
      : {
          error: "access_denied",
          error_code: "otp_expired",
          error_description: "Email link is invalid or has expired",
        };
    for (const [name, value] of Object.entries(news)) address.searchParams.set(name, value);
    return { status: 303, headers: { Location: address.href } };
  }

  /** A project sends browsers only to the addresses it was told. Any other silently leads to the site's own. */
  #knows(returnTo: string): boolean {
    const address = returnTo.replace(/\?.*/, "");
    return ON_A_COMPUTER.test(address) || address === new URL("/auth/callback", this.site).href;
  }

  /** Whoever came back with this code, if it is the client that sent them. */
  arrived({ auth_code, code_verifier = "" }: Record<string, string>): Traveller {
    const traveller = take(this.#codes, auth_code);
    if (!traveller) {
      throw new Refusal(404, "flow_state_not_found", "invalid flow state, no valid flow state found");
    }
    if (createHash("sha256").update(code_verifier).digest("base64url") !== traveller.challenge) {
      const message = "code challenge does not match previously saved code verifier";
      throw new Refusal(400, "bad_code_verifier", message);
    }
    return traveller;
  }
}

function take(travellers: Map<string, Traveller>, token: string | null | undefined): Traveller | undefined {
  const traveller = travellers.get(token ?? "");
  travellers.delete(token ?? "");
  return traveller;
}
