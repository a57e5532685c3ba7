import { once } from "node:events";
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { setTimeout as pause } from "node:timers/promises";
import type { PGlite } from "@electric-sql/pglite";
import { openDatabase } from "./database.ts";
import { type Answer, Refusal } from "./exchange.ts";
import { rowInterface } from "./rows/rows.ts";
import { shownCodes } from "./sign-in/factors.ts";
import { type PersonOptions, signInPerson } from "./sign-in/person.ts";
import { type Mail, RoundTrips } from "./sign-in/round-trips.ts";
import { signInService } from "./sign-in/sign-in.ts";
import { Tokens } from "./sign-in/tokens.ts";

/** Names the project to itself, and allows nothing. */
const KEY = "sb_publishable_local";
/** Browsers and agents open these, and they bring no key. */
const WITHOUT_KEY =
  /^\/auth\/v1\/(verify|authorize|\.well-known\/.*|oauth\/(clients\/register|authorize|token))$/;
/** Where agents look for how to sign in, and where the sign-in service answers that. */
const DISCOVERY = [
  "/.well-known/oauth-authorization-server/auth/v1",
  "/auth/v1/.well-known/oauth-authorization-server",
];

interface Options {
  /** How far away it is, in milliseconds. */
  delay?: number;
  port?: number;
  database?: PGlite;
  onMail?: (mail: Mail) => void;
}

interface Request {
  /** As in "GET /rest/v1/tasks?select=*". */
  line: string;
  began: number;
  /** Null while it waits for its answer. */
  ended: number | null;
  /** Of the answer, in bytes. */
  size: number;
}

export type Cloud = Awaited<ReturnType<typeof startCloud>>;

/** A cloud project on this computer: one server for the account's rows and for signing in. */
export async function startCloud({ delay = 0, port = 0, onMail = () => {}, ...given }: Options = {}) {
  const database = given.database ?? (await openDatabase());
  const tokens = await Tokens.of(database);
  const rows = await rowInterface(database);
  const requests: Request[] = [];
  const failures: { line: string; refusal: Refusal }[] = [];

  const server = createServer(async (incoming, outgoing) => {
    const request: Request = { line: lineOf(incoming), began: performance.now(), ended: null, size: 0 };
    requests.push(request);
    if (delay) await pause(delay);
    const { status, headers, body } = await answer(incoming);
    // The database goes by the same clock, which tests turn.
    const now = new Date().toUTCString();
    outgoing.writeHead(status, { "Content-Type": "application/json", Date: now, ...headers });
    const answered = typeof body === "object" ? JSON.stringify(body) : body;
    outgoing.end(answered);
    request.size = Buffer.byteLength(answered ?? "");
    request.ended = performance.now();
  });
  await once(server.listen(port, "127.0.0.1"), "listening");
  const address = server.address() as AddressInfo;
  const url = `http://127.0.0.1:${address.port}`;
  const trips = new RoundTrips(`${url}/auth/v1`, onMail);
  const signIn = signInService(database, tokens, trips);

  async function answer(incoming: IncomingMessage): Promise<Answer> {
    const { pathname: asked, searchParams: query } = new URL(incoming.url!, url);
    const pathname = asked === DISCOVERY[0] ? DISCOVERY[1]! : asked;
    const [, service, path = ""] = pathname.match(/^\/(rest|auth)\/v1\/(.+)$/) ?? [];
    try {
      const body = await text(incoming);
      const failing = failures.findIndex(({ line }) => lineOf(incoming).startsWith(line));
      if (failing >= 0) throw failures.splice(failing, 1)[0]!.refusal;
      if (pathname === "/codes") return { status: 200, body: await shownCodes(database) };
      if (!service) throw new Refusal(404, "not_found", "no Route matched with those values");
      const { apikey, authorization } = incoming.headers;
      if (apikey !== KEY && !WITHOUT_KEY.test(pathname))
        throw new Refusal(401, "no_api_key", "Invalid API key");

      const token = authorization?.replace(/^Bearer /i, "") ?? KEY;
      const claims = token === KEY ? null : tokens.read(token);
      if (claims === "invalid") {
        const [status, code] = service === "rest" ? [401, "PGRST301"] : [403, "bad_jwt"];
        throw new Refusal(status, code, "This token is invalid or has expired");
      }
      const headers = incoming.headers as Record<string, string>;
      const request = { method: incoming.method!, path, query, headers, body: read(body, headers) };
      return await (service === "rest" ? rows : signIn)(request, claims);
    } catch (error) {
      const refusal =
        error instanceof Refusal ? error : new Refusal(500, "unexpected_failure", String(error));
      const { status, code, message, details, hint } = refusal;
      const body =
        service === "auth"
          ? { code: status, error_code: code, msg: message }
          : { code, message, details, hint };
      return { status, body };
    }
  }

  async function leave() {
    server.close().closeAllConnections();
    await once(server, "close");
  }

  return {
    url,
    key: KEY,
    database,
    mailbox: trips.mailbox,
    requests,

    /** From now on the hosted planner is there: people allow their agents on its consent page. */
    setSite: (address: string) => {
      trips.site = address;
    },

    /** A test person's sign-in on one more computer; `stored` is what `session.json` holds of it there. */
    signIn: async (options: PersonOptions = {}) => {
      const person = await signInPerson(database, tokens, options);
      return { ...person, stored: { "sb-127-auth-token": JSON.stringify(person.session) } };
    },

    /** Refuses the next request whose line begins like this one, and does nothing of what it asks. */
    failNext: (
      line: string,
      { status = 500, code = "unexpected_failure", message = "Internal error" } = {},
    ) => {
      failures.push({ line, refusal: new Refusal(status, code, message) });
    },

    /** Nobody answers meanwhile. Then the service is back with all that it had. */
    whileStopped: async (work: () => Promise<void>) => {
      await leave();
      try {
        await work();
      } finally {
        await once(server.listen(address.port, "127.0.0.1"), "listening");
      }
    },

    stop: async () => {
      await leave();
      await database.close();
    },
  };
}

function read(body: string, headers: Record<string, string>): unknown {
  if (!body) return undefined;
  const isForm = headers["content-type"]?.startsWith("application/x-www-form-urlencoded");
  return isForm ? Object.fromEntries(new URLSearchParams(body)) : JSON.parse(body);
}

function lineOf({ method, url }: IncomingMessage): string {
  return `${method} ${url}`;
}
