import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { WebSession } from "../../account/session-cookies.ts";
import { isPrivate } from "../../device/private.testing.ts";
import { guardDesktop } from "./desktop.ts";
import type { Verdict } from "./verdict.ts";
import { guardWeb } from "./web.ts";
import { browserHost, isUiKey, uiKey } from "./window-key.ts";

const KEY = "0123456789abcdef0123456789abcdef";
let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "guard-"));
  vi.stubEnv("OMBRISK_DB", join(folder, "data", "planner.db"));
  vi.stubEnv("OMBRISK_UI_SECRET", KEY);
});
afterEach(() => vi.unstubAllEnvs());

const request = (path: string, headers: Record<string, string> = {}) =>
  new Request(`http://localhost:4319${path}`, { headers: { host: "127.0.0.1:4319", ...headers } });

type Outcome = number | "passes";
const status = (verdict: Verdict): Outcome => ("answer" in verdict ? verdict.answer.status : "passes");

test("the desktop's server admits this computer's windows by their key, and a few callers without one", () => {
  const withKey = { "x-tavrenly-ui": KEY };
  const hook = "/api/sessions/0123456789abcdef";
  const cases: [string, Record<string, string>, Outcome][] = [
    ["/today", { cookie: `a=b; tn_ui=${KEY}` }, "passes"],
    ["/today", withKey, "passes"],
    ["/today", {}, 401],
    ["/today", { ...withKey, cookie: "tn_ui=wrong" }, 401],
    ["/today", { ...withKey, cookie: "tn_ui=" }, 401],
    ["/today", { ...withKey, host: "LOCALHOST:4319" }, "passes"],
    ["/today", { ...withKey, host: "[::1]:4319" }, "passes"],
    ["/today", { ...withKey, host: "127.0.0.1.example.com" }, 403],
    ["/today", { ...withKey, host: "" }, 403],
    ["/today", { ...withKey, host: browserHost() }, 403],
    ["/api/health", {}, "passes"],
    ["/api/health", { host: "example.com" }, 403],
    ["/api/mcp", {}, "passes"],
    ["/api/mcp/", {}, "passes"],
    ["/api/mcp/x", {}, 401],
    [`${hook}/ended`, {}, "passes"],
    [`${hook}/signal`, {}, "passes"],
    [`${hook}/permission`, {}, "passes"],
    [`${hook}/usage`, {}, "passes"],
    [`${hook}/other`, {}, 401],
    ["/api/sessions/0123456789ABCDEF/ended", {}, 401],
    ["/auth/callback", {}, "passes"],
    ["/auth/done", {}, "passes"],
    ["/auth/other", {}, 401],
    ["/sw.js/x", {}, 401],
    [`/unlock?key=${KEY}`, {}, 401],
  ];
  for (const [path, headers, expected] of cases) {
    expect([path, headers, status(guardDesktop(request(path, headers)))]).toEqual([path, headers, expected]);
  }
});

test("a server started by hand keeps its key in a file, and one address gives it to a browser", () => {
  vi.stubEnv("OMBRISK_UI_SECRET", KEY.slice(1));
  const key = uiKey();
  const file = join(folder, "data", "ui-key");
  expect([key, readFileSync(file, "utf8"), uiKey()]).toEqual([
    expect.stringMatching(/^[\w-]{43}$/),
    key,
    key,
  ]);
  expect(isPrivate(file)).toBe(true);

  const unlocked = guardDesktop(request(`/unlock?key=${key}`)) as { answer: Response };
  expect(unlocked.answer.status).toBe(307);
  expect(unlocked.answer.headers.get("location")).toBe("http://127.0.0.1:4319/today");
  expect(unlocked.answer.headers.get("set-cookie")).toBe(`tn_ui=${key}; Path=/; HttpOnly; SameSite=Strict`);
  expect(status(guardDesktop(request("/unlock?key=wrong")))).toBe(403);
  expect(status(guardDesktop(request("/unlock")))).toBe(403);

  const reached = (host: string) => status(guardDesktop(request("/api/health", { host })));
  const host = browserHost().toUpperCase();
  expect([reached(`${host}:4320`), reached(`x${host}`)]).toEqual(["passes", 403]);

  writeFileSync(file, "too short");
  expect(isUiKey(key)).toBe(false);
  expect(isUiKey("too short")).toBe(false);

  rmSync(file);
  mkdirSync(file);
  expect(() => uiKey(), "there, but not to be read now").toThrow();
  expect(statSync(file).isDirectory()).toBe(true);
});

const signedIn: WebSession = {
  signedIn: true,
  cookies: [{ name: "session", value: "new=1", maxAge: 60 }],
  headers: { "Cache-Control": "private, no-store" },
};
const nobody: WebSession = { signedIn: false, cookies: [], headers: {} };

const web = (path: string, session = nobody, headers: Record<string, string> = {}) =>
  guardWeb(request(path, { host: "plan.example.com", ...headers }), async () => session);

test("the hosted service answers under its own name and asks for a sign-in where a path isn't public", async () => {
  vi.stubEnv("OMBRISK_PUBLIC_ORIGIN", "https://plan.example.com");
  const cases: [string, Outcome][] = [
    ["/today", 307],
    ["/loginx", 307],
    ["/api/state", 401],
    ["/api/sessions/0123456789abcdef/ended", 401],
    ["/api/mcp/x", 401],
    [`/unlock?key=${KEY}`, 307],
    ["/.well-known/openai-apps-challenge/x", 307],
    ["/login", "passes"],
    ["/login/verify", "passes"],
    ["/auth/callback", "passes"],
    ["/api/health", "passes"],
    ["/api/mcp", "passes"],
    ["/api/mcp/", "passes"],
    ["/.well-known/oauth-protected-resource", "passes"],
    ["/.well-known/oauth-authorization-server/api/mcp", "passes"],
    ["/.well-known/openai-apps-challenge", "passes"],
    ["/oauth/consent", "passes"],
  ];
  for (const [path, expected] of cases) expect([path, status(await web(path))]).toEqual([path, expected]);

  const sent = (await web("/today?task=DEV-1", nobody, { "x-tavrenly-ui": KEY })) as { answer: Response };
  expect(new URL(sent.answer.headers.get("location")!).pathname).toBe("/login");
  expect(sent.answer.headers.get("location")).not.toContain("?");
  expect(status(await web("/login", nobody, { host: "plan.example.com:444" }))).toBe(421);
  vi.stubEnv("OMBRISK_PUBLIC_ORIGIN", "");
  expect(status(await web("/login", nobody, { host: "other.example.com" }))).toBe("passes");
});

test("while nobody can tell who is signed in, pages say so themselves and anybody can sign out", async () => {
  vi.stubEnv("OMBRISK_PUBLIC_ORIGIN", "https://plan.example.com");
  const inDoubt: WebSession = { ...nobody, signedIn: null };
  const paths = ["/today", "/api/state", "/api/actions/createTaskAction", "/api/actions/signOutAction"];
  const outcomes = await Promise.all(paths.map(async (path) => status(await web(path, inDoubt))));
  expect(outcomes).toEqual(["passes", 503, 503, "passes"]);
});

test("a renewed session reaches the page and the browser, out of reach for scripts", async () => {
  const verdict = await web("/today", signedIn, { cookie: "theme=dark; session=old" });
  if ("answer" in verdict) throw new Error("refused");
  expect(verdict.pass.request.get("cookie")).toBe("theme=dark; session=new%3D1");
  expect(verdict.pass.cookies).toEqual([
    { name: "session", value: "new=1", maxAge: 60, httpOnly: true, secure: true, sameSite: "lax", path: "/" },
  ]);
  expect(verdict.pass.response.get("cache-control")).toBe("private, no-store");
});

test("every answer carries the security headers, and a page its own nonce", async () => {
  const refused = guardDesktop(request("/today")) as { answer: Response };
  const passed = guardDesktop(request("/today", { "x-tavrenly-ui": KEY }));
  if ("answer" in passed) throw new Error("refused");
  const names = (headers: Headers) => [...headers.keys()].filter((name) => name !== "content-type");
  expect(names(refused.answer.headers)).toEqual(names(passed.pass.response));

  const policy = passed.pass.response.get("content-security-policy")!;
  const nonce = passed.pass.request.get("x-nonce")!;
  expect(passed.pass.request.get("content-security-policy")).toBe(policy);
  expect(nonce).toHaveLength(48);
  expect(policy).toContain(`script-src 'self' 'nonce-${nonce}' 'strict-dynamic';`);
  expect(policy).not.toContain("upgrade-insecure-requests");
  expect(passed.pass.response.has("strict-transport-security")).toBe(false);

  const consent = await web("/oauth/consent");
  const login = await web("/login");
  if ("answer" in consent || "answer" in login) throw new Error("refused");
  expect(consent.pass.response.get("cross-origin-opener-policy")).toBe("same-origin-allow-popups");
  expect(login.pass.response.get("cross-origin-opener-policy")).toBe("same-origin");
  expect(login.pass.response.get("strict-transport-security")).toContain("max-age=63072000");
  expect(login.pass.response.get("content-security-policy")).toContain("; upgrade-insecure-requests");
});
