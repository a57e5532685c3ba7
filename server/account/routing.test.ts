import { afterEach, expect, test, vi } from "vitest";
import { type AuthState, canUsePlanner } from "./connection.ts";
import { googleSignIn, nextStep, rememberNext, safeNext, takeNext, withNext } from "./routing.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("only a finished sign-in of the person sees the planner; others are sent to the step they lack", () => {
  const state = (fields: Partial<AuthState>): AuthState => ({
    user: { id: "u" },
    aal: "aal1",
    sessionId: "s",
    factors: [],
    hasRecoveryCodes: false,
    mfaEnabled: false,
    amr: [],
    clientId: null,
    ...fields,
  });
  const cases: [AuthState | null, boolean, string | null][] = [
    [null, false, "/login"],
    [state({}), true, null],
    [state({ mfaEnabled: true }), false, "/login/verify"],
    [state({ mfaEnabled: true, aal: "aal2" }), true, null],
    [state({ clientId: "agent", aal: "aal2" }), false, "/login"],
  ];
  for (const [who, allowed, step] of cases)
    expect([canUsePlanner(who), nextStep(who)]).toEqual([allowed, step]);
});

test("a sign-in leads only to known pages", () => {
  const consent = (id: string) => `/oauth/consent?authorization_id=${id}`;
  const known = ["/settings/security", "/login/new-password", consent("aZ0_-"), consent("a".repeat(200))];
  for (const target of known) expect(safeNext(target)).toBe(target);
  const foreign = ["/settings/security/", "/today?a=b", "//example.com", "https://example.com", "", null];
  for (const target of [...foreign, consent("a".repeat(201)), `${consent("a")}&b=c`, `${consent("a")}\n`]) {
    expect(safeNext(target)).toBe("/today");
  }
  expect(withNext("/login", "/settings/account")).toBe("/login?next=%2Fsettings%2Faccount");
  expect(withNext("/login", consent("a"))).toBe("/login?next=%2Foauth%2Fconsent%3Fauthorization_id%3Da");
  expect(withNext("/login", "/elsewhere")).toBe("/login");
});

test("the window takes up the remembered page once, within half an hour", () => {
  vi.useFakeTimers();
  rememberNext("/login/new-password");
  vi.advanceTimersByTime(29 * 60_000);
  expect([takeNext(), takeNext()]).toEqual(["/login/new-password", "/today"]);
  rememberNext("/login/new-password");
  vi.advanceTimersByTime(31 * 60_000);
  expect(takeNext()).toBe("/today");
});

test("Google is offered when the service says so; only an answer is remembered", async () => {
  vi.useFakeTimers();
  const answers = [
    () => Promise.reject(new Error("no network")),
    async () => new Response("busy", { status: 500 }),
    async () => Response.json({ external: { google: "true" } }),
    async () => Response.json({ external: { google: true } }),
  ];
  const ask = vi.fn(() => answers.shift()!());
  vi.stubGlobal("fetch", ask);
  const seen: [boolean, number][] = [];
  for (const minutes of [0, 0, 4, 1, 5]) {
    vi.advanceTimersByTime(minutes * 60_000);
    seen.push([await googleSignIn(), ask.mock.calls.length]);
  }
  expect(seen).toEqual([
    [false, 1],
    [false, 2],
    [false, 2],
    [false, 3],
    [true, 4],
  ]);
});
