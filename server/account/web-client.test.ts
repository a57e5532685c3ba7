import { AsyncLocalStorage } from "node:async_hooks";
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { type Cloud, startCloud } from "../../tools/cloud/server.ts";
import { codeOf } from "../../tools/cloud/sign-in/codes.ts";

const PASSWORD = "a lake, a lamp, a ladder";
const KEPT = "sb-127-auth-token";

/** A browser: what it keeps from one request to the next. */
const browser = vi.hoisted(() => ({
  cookies: new Map<string, string>(),
  options: {} as Record<string, unknown>,
  request: new Headers(),
}));
/** Of others than this browser. */
const requests = new AsyncLocalStorage<Headers>();
vi.mock("next/headers.js", () => ({
  headers: async () => requests.getStore() ?? browser.request,
  cookies: async () => ({
    getAll: () => [...browser.cookies].map(([name, value]) => ({ name, value })),
    set(name: string, value: string, options: { maxAge?: number }) {
      browser.options = options;
      if (options.maxAge === 0) browser.cookies.delete(name);
      else browser.cookies.set(name, value);
    },
  }),
}));

let cloud: Cloud;

beforeAll(async () => {
  cloud = await startCloud();
  vi.stubEnv("SUPABASE_URL", cloud.url);
  vi.stubEnv("SUPABASE_PUBLISHABLE_KEY", cloud.key);
  vi.stubEnv("OMBRISK_MODE", "web");
  vi.stubEnv("OMBRISK_PUBLIC_ORIGIN", "http://127.0.0.1:4319/");
});
afterAll(() => cloud.stop());
beforeEach(() => {
  browser.cookies.clear();
  nextRequest();
});

function nextRequest() {
  browser.request = new Headers();
}

/** What the guard makes of a request with the browser's cookies. */
async function atTheGuard() {
  const { readWebSession } = await import("./web-client.ts");
  const cookie = [...browser.cookies].map((pair) => pair.join("=")).join("; ");
  return readWebSession(new Request("http://127.0.0.1:4319/today", { headers: { cookie } }));
}

test("a browser's own cookies sign it in to the hosted service, out of reach for scripts", async () => {
  const { activeDevice, authState, computerAccessProblem, usesCloud } = await import("./connection.ts");
  const { enterCode, signIn } = await import("./sign-in.ts");
  const { signOut } = await import("./sign-out.ts");
  const { email, secret } = await cloud.signIn({ code: "given" });
  expect(await atTheGuard()).toMatchObject({ signedIn: false });
  expect([await authState(), await usesCloud()]).toEqual([null, true]);

  nextRequest();
  expect(await signIn(email, PASSWORD, "/settings/account")).toMatchObject({
    redirect: "/login/verify?next=%2Fsettings%2Faccount",
  });
  expect(browser.options).toMatchObject({ httpOnly: true, secure: true, sameSite: "lax", path: "/" });
  nextRequest();
  expect(await enterCode(codeOf(secret!), "", "/settings/account")).toMatchObject({
    redirect: "/settings/account",
  });
  nextRequest();
  expect(await authState()).toMatchObject({ user: { email }, aal: "aal2" });
  expect(await computerAccessProblem()).toBeNull();
  expect((await activeDevice()).userId).toBe((await authState())!.user.id);
  expect(await atTheGuard()).toEqual({ signedIn: true, cookies: [], headers: {} });

  nextRequest();
  await signOut();
  expect([...browser.cookies]).toEqual([]);
});

/** Cookies of a sign-in whose renewal is due. */
async function keepExpired(change = (token: string) => token) {
  const { session } = await cloud.signIn({ expired: true });
  keep({ ...session, access_token: change(session.access_token) });
}

function keep(session: object) {
  const cookie = `base64-${Buffer.from(JSON.stringify(session)).toString("base64url")}`;
  browser.cookies.set(`${KEPT}.0`, cookie.slice(0, 1000)).set(`${KEPT}.1`, cookie.slice(1000));
}

const asked = (what: string) => cloud.requests.filter(({ line }) => line.includes(what)).length;

test("a sign-in that is due is renewed at the guard once for all who ask, and one that can't be is none", async () => {
  await keepExpired();
  const before = asked("refresh_token");
  const [renewed, again] = await Promise.all([atTheGuard(), atTheGuard()]);
  expect([again.cookies, asked("refresh_token") - before]).toEqual([renewed.cookies, 1]);
  expect(renewed).toMatchObject({ signedIn: true, headers: { Pragma: "no-cache" } });
  expect(renewed.cookies.some(({ name, value }) => name.startsWith("sb-") && value !== "")).toBe(true);

  // The client says so in the log.
  vi.spyOn(console, "warn").mockReturnValue();
  await keepExpired();
  await cloud.database.query("delete from auth.sessions");
  expect((await atTheGuard()).signedIn).toBe(false);
});

test("made-up cookies are refused without a word to the service or in the log, and a new sign-in takes their place", async () => {
  const { authState } = await import("./connection.ts");
  const { signIn } = await import("./sign-in.ts");
  const logged = ["warn" as const, "error" as const].map((kind) => vi.spyOn(console, kind));
  await keepExpired((token) =>
    token.replace(/[^.]+$/, (signature) => signature.split("").reverse().join("")),
  );
  browser.cookies.set(`${KEPT}.2`, "longer than any");
  const heard = () => asked("/auth/v1/") - asked("jwks");
  const before = heard();
  expect([(await atTheGuard()).signedIn, await authState()]).toEqual([false, null]);
  expect([heard() - before, ...logged.map(({ mock }) => mock.calls.length)]).toEqual([0, 0, 0]);

  const { email } = await cloud.signIn();
  nextRequest();
  await signIn(email, PASSWORD, "");
  expect((await atTheGuard()).signedIn).toBe(true);
});

test("what a project signs with and doesn't publish, such as its secret or a new key, throws nobody out", async () => {
  const { noteSigner } = await import("./signing-keys.ts");
  for (const signer of [{ alg: "HS256" }, { alg: "ES256", kid: "new" }]) {
    const header = Buffer.from(JSON.stringify(signer)).toString("base64url");
    await keepExpired((token) => token.replace(/[^.]+/, header));
    for (let times = 0; times < 2; times++) expect((await atTheGuard()).signedIn).toBe(false);
    noteSigner(`${header}..`);
    expect((await atTheGuard()).signedIn).toBe(true);
  }
});

test("whoever is signed in stays so while the service gives no signing keys", async () => {
  keep((await cloud.signIn()).session);
  expect((await atTheGuard()).signedIn).toBe(true);
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 11 * 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  const before = asked("jwks");
  cloud.failNext("GET /auth/v1/.well-known/jwks.json");
  expect([(await atTheGuard()).signedIn, asked("jwks") - before]).toEqual([true, 1]);
});

test("a host whose clock is an hour ahead takes nobody's sign-in for expired", async () => {
  const { session } = await cloud.signIn();
  const ahead = 70 * 60;
  keep({ ...session, expires_at: session.expires_at + ahead });
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + ahead * 1000 });
  onTestFinished(() => void vi.useRealTimers());
  expect(await atTheGuard()).toMatchObject({ signedIn: true, cookies: [] });
});

test("while the service is silent nobody can tell who is signed in, and signing out works", async () => {
  const { authState } = await import("./connection.ts");
  const { signOut } = await import("./sign-out.ts");
  vi.spyOn(console, "warn").mockReturnValue();
  await keepExpired();
  vi.stubEnv("SUPABASE_URL", "http://127.0.0.1:9");
  try {
    const [atGuard, state] = await Promise.allSettled([atTheGuard(), authState(), signOut()]);
    expect(atGuard).toMatchObject({ value: { signedIn: null, cookies: [] } });
    expect(state).toMatchObject({ reason: { name: "NotSignedIn" } });
    expect([...browser.cookies]).toEqual([]);
  } finally {
    vi.stubEnv("SUPABASE_URL", cloud.url);
  }
});

test("after ten wrong tries the host itself refuses a visitor, and nobody else", async () => {
  const { enterBackupCode, enterCode, signIn } = await import("./sign-in.ts");
  const { sendReset } = await import("./password.ts");
  const { finishRoundTrip } = await import("./round-trip.ts");
  const { email } = await cloud.signIn({ email: "vera@example.com", code: "given" });
  const from = <T>(address: string, work: () => Promise<T>) =>
    requests.run(new Headers({ "x-forwarded-for": `made up, ${address}` }), work);
  const guess = () => signIn(email, "a wrong password", "");
  const enter = () => signIn(email, PASSWORD, "");

  const before = asked("grant_type=password");
  const guesses = Array.from({ length: 30 }, (_, at) => from(`2001:db8::${at}`, guess));
  const refused = (await Promise.all(guesses)).filter(({ error }) => error?.startsWith("Too many tries"));
  expect([refused.length, asked("grant_type=password") - before]).toEqual([20, 10]);
  for (let times = 0; times < 12; times++) expect((await from("2001:db8:0:1::1", enter)).ok).toBe(true);

  const stranger = "2001:db8:0:0:1:2:3:4";
  const askedThen = asked("POST");
  expect((await from(stranger, enter)).error).toMatch(/^Too many tries/);
  expect((await from(stranger, () => enterCode("123456", "", ""))).error).toMatch(/^Too many tries/);
  expect((await from(stranger, () => enterBackupCode("ABCD-EFGH", ""))).error).toMatch(/^Too many wrong/);
  browser.cookies.set("sb-127-auth-token-code-verifier", '"made up"');
  const link = new URLSearchParams({ code: "made up" });
  expect(await from(stranger, () => finishRoundTrip(link))).toMatch(/error=Too%20many%20tries/);
  expect(asked("POST")).toBe(askedThen);

  const ask = () => from("::ffff:192.0.2.1", () => sendReset("nobody@example.com"));
  for (let times = 0; times < 10; times++) expect((await ask()).ok).toBe(true);
  expect((await from("192.0.2.1", guess)).error).toMatch(/^Too many tries/);
});

test("a right code is no wrong try, though it was first compared with another authenticator's", async () => {
  const { enterCode, signIn } = await import("./sign-in.ts");
  const { id, email, secret } = await cloud.signIn({ email: "wim@example.com", code: "given" });
  await cloud.database.query(
    `insert into auth.mfa_factors (user_id, friendly_name, factor_type, status, secret, created_at)
      values ($1, 'Lost', 'totp', 'verified', 'AAAAAAAAAAAAAAAA', now() - interval '1 year')`,
    [id],
  );
  await signIn(email, PASSWORD, "");
  const before = asked("/verify");
  for (let times = 0; times < 11; times++) {
    nextRequest();
    expect(await enterCode(codeOf(secret!), "", "")).toMatchObject({ ok: true });
  }
  expect(asked("/verify") - before).toBe(22);
});

test("an e-mailed link works in the browser that asked for it", async () => {
  const { authState } = await import("./connection.ts");
  const { sendReset } = await import("./password.ts");
  const { GET } = await import("../app/auth/callback/route.ts");
  const { email } = await cloud.signIn({ email: "rosa@example.com" });
  const follow = async () => {
    const opened = await fetch(cloud.mailbox.at(-1)!.link, { redirect: "manual" });
    return (await GET(new Request(opened.headers.get("location")!))).headers.get("location");
  };
  await sendReset(email);
  const asker = new Map(browser.cookies);
  browser.cookies.clear();
  nextRequest();
  expect(decodeURIComponent((await follow())!)).toBe(
    "/login?error=Open the link in the browser where you asked for it, or ask for a new one.",
  );

  browser.cookies = asker;
  nextRequest();
  await sendReset(email);
  nextRequest();
  expect(await follow()).toBe("/login/new-password");
  expect((await authState())?.amr).toMatchObject([{ method: "recovery" }]);
});

test("what the companion app began is handed to it, cut to what it takes", async () => {
  const { GET } = await import("../app/auth/callback/route.ts");
  const query = new URLSearchParams({
    native: "1",
    next: "//example.com",
    code: "c".repeat(3000),
    via: "",
    error_description: "d",
  });
  const { status, headers } = await GET(new Request(`http://127.0.0.1:4319/auth/callback?${query}`));
  const location = `/auth/native?code=${"c".repeat(2048)}&next=%2Ftoday`;
  expect([status, headers.get("location"), headers.get("cache-control")]).toEqual([
    303,
    location,
    "no-store",
  ]);
});
