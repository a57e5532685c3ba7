import { randomBytes } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { codeOf } from "../../tools/cloud/sign-in/codes.ts";
import { deviceConfig } from "../device/config.ts";
import { sessionFolder } from "../device/session-files.ts";
import { issueSessionToken } from "../device/tokens.ts";
import { inAccount } from "../store/both-stores.testing.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { confirmEnroll, removeFactor, startEnroll } from "./authenticators.ts";
import { authState, computerAccessProblem } from "./connection.ts";
import { deleteAccount, sendDeletionLink } from "./deletion.ts";
import { changePassword, sendReset, setNewPassword } from "./password.ts";
import { finishRoundTrip } from "./round-trip.ts";
import { rememberNext, takeNext } from "./routing.ts";
import { enterBackupCode, enterCode, signIn, signInWithGoogle, signUp } from "./sign-in.ts";
import { signOut, signOutEverywhere } from "./sign-out.ts";

const PASSWORD = "a lake, a lamp, a ladder";
const TOO_MANY = { status: 429, message: "Request rate limit reached" };

const account = inAccount();
let folder: string;
beforeEach(() => {
  folder = freshStart();
});

const sessionFile = () => join(folder, "session.json");

/** Opens the address as a browser does, up to its return to the planner. */
async function openLink(address: string): Promise<string> {
  const response = await fetch(address, { redirect: "manual" });
  return finishRoundTrip(new URL(response.headers.get("location")!).searchParams);
}

const queryOf = (address: string) => Object.fromEntries(new URL(address).searchParams);

const mailTo = (address: string) => account.cloud.mailbox.findLast(({ to }) => to === address)!.link;

const settle = (answer: { ok: boolean; error?: string; message?: string; redirect?: string }) =>
  answer.redirect ?? answer.error ?? answer.message ?? answer.ok;

test("an account begins with its e-mailed link, and goes on with its password", async () => {
  expect(await signUp(" Eve@Example.com", PASSWORD, "")).toMatchObject({
    ok: true,
    message: expect.stringMatching(/^If eve@example\.com can get an account/),
  });
  expect(settle(await signIn("eve@example.com", PASSWORD, ""))).toBe(
    "Confirm your email first: open the link we sent you.",
  );
  const link = mailTo("eve@example.com");
  expect(await openLink(link)).toBe("/auth/done");
  expect((await authState())?.user.email).toBe("eve@example.com");
  expect(decodeURIComponent(await openLink(link))).toContain("your email is confirmed and you can sign in.");

  expect(settle(await signOut())).toBe("/login");
  expect(await authState()).toBeNull();
  expect(existsSync(sessionFile())).toBe(false);
  expect(settle(await signIn("eve@example.com", "wrong", ""))).toBe(
    "That email and password don't match an account.",
  );
  // The desktop's window goes on to what the link left for it, and then to today's plan.
  expect(settle(await signIn("eve@example.com", PASSWORD, "/settings/account"))).toBe("/today");
});

test("what can't be an address or a password never reaches the service", async () => {
  const asked = account.cloud.requests.length;
  const addresses = ["ada", "ada@example", `${"a".repeat(65)}@example.com`, "a b@example.com"];
  for (const address of addresses) {
    expect(settle(await signUp(address, PASSWORD, ""))).toBe("Enter your email address.");
    expect(settle(await sendReset(address))).toBe("Enter your email address.");
    expect(settle(await signIn(address, PASSWORD, ""))).toBe("Enter your email and password.");
  }
  const passwords = [
    ["a".repeat(11), "Use a password of at least 12 characters."],
    [`${"\u20ac".repeat(24)}a`, "Use a password of at most 72 characters."],
    ["a".repeat(12), "Use a password that isn't one character repeated."],
  ];
  for (const [password, problem] of passwords) {
    expect(settle(await signUp("ada@example.com", password!, ""))).toBe(problem);
  }
  expect(settle(await enterBackupCode(" 1234567 ", ""))).toBe("Enter one of your backup codes.");
  expect(account.cloud.requests).toHaveLength(asked);
});

test("with Google the browser signs in, and the window goes on", async () => {
  const { url } = await signInWithGoogle("");
  expect(new URL(url!).searchParams.get("prompt")).toBe("select_account");
  expect(await openLink(url!)).toBe("/auth/done");
  expect((await authState())?.user.email).toBe("grace@example.com");
  const failures: [Record<string, string>, string][] = [
    [{ error: "access_denied" }, "Signing in with Google was cancelled."],
    [{ error: "server_error", error_description: "" }, "Google didn't finish signing you in. Try again."],
    [
      { error: "access_denied", error_code: "signup_disabled", error_description: "Signups not allowed" },
      "Signups not allowed",
    ],
  ];
  for (const [answer, why] of failures) {
    const back = new URLSearchParams({ via: "google", ...answer });
    expect(decodeURIComponent(await finishRoundTrip(back))).toBe(`/auth/done?error=${why}`);
  }
});

test("a reset link signs in and lets its owner choose another password, once", async () => {
  const { email } = await account.cloud.signIn({ email: "rosa@example.com" });
  await sendReset(email);
  const link = mailTo(email);
  expect(await openLink(link)).toBe("/auth/done");
  expect(takeNext()).toBe("/login/new-password");
  expect(settle(await setNewPassword(PASSWORD))).toBe("Choose a password you haven't used here before.");
  expect(settle(await setNewPassword("another lake, another lamp"))).toBe("/today");
  expect(decodeURIComponent(await openLink(link))).toBe(
    "/auth/done?error=That link was already used or has expired. Ask for a new one.",
  );

  // A stranger's address is answered the same.
  expect(settle(await sendReset("nobody@example.com"))).toBe(
    "If an account uses nobody@example.com, we sent it a link to choose a new password.",
  );
  rememberNext("/login/new-password");
  await signOut();
  expect(settle(await signIn(email, "another lake, another lamp", ""))).toBe("/today");
  expect(settle(await setNewPassword(PASSWORD))).toBe(
    "Change your password in Settings, or ask for a new reset link.",
  );
  expect(settle(await changePassword("wrong", PASSWORD, ""))).toBe("That isn't your current password.");
  expect(settle(await changePassword("another lake, another lamp", PASSWORD, ""))).toBe(
    "Password changed. Other devices were signed out.",
  );
});

test("a reset link that leads here at once is used up only where it was asked for", async () => {
  const { email } = await account.cloud.signIn({ email: "ruth@example.com" });
  await sendReset(email);
  const mail = new URL(mailTo(email)).searchParams;
  const link = new URLSearchParams({ ...queryOf(mail.get("redirect_to")!), token_hash: mail.get("token")! });
  const elsewhere = new URLSearchParams({ ...Object.fromEntries(link), sb_flow_id: "0".repeat(32) });
  expect(decodeURIComponent(await finishRoundTrip(elsewhere))).toMatch(/error=Open the link in the browser/);
  await account.cloud.whileStopped(async () => {
    expect(decodeURIComponent(await finishRoundTrip(link))).toMatch(/error=Tavrenly Cloud doesn't answer/);
  });
  expect(await finishRoundTrip(link)).toBe("/auth/done");
  expect(takeNext()).toBe("/login/new-password");
  expect(settle(await setNewPassword("another lake, another lamp"))).toBe("/today");
  expect(decodeURIComponent(await finishRoundTrip(link))).toMatch(
    /error=That link has expired or was already used/,
  );
});

test("on a computer whose clock is an hour ahead sign-ins are renewed no sooner, and a reset link works", async () => {
  const { email } = await account.cloud.signIn({ email: "theo@example.com" });
  const { now } = Date;
  const { fetch } = globalThis;
  let ahead = 70 * 60_000;
  vi.spyOn(Date, "now").mockImplementation(() => now() + ahead);
  vi.spyOn(globalThis, "fetch").mockImplementation(async (...asked) => {
    // The service is in this process, and its clock is right.
    ahead = 0;
    const answer = await fetch(...asked);
    ahead = 70 * 60_000;
    return answer;
  });
  const asked = account.cloud.requests.length;
  await signIn(email, PASSWORD, "");
  expect((await authState())?.user.email).toBe(email);
  await sendReset(email);
  await openLink(mailTo(email));
  expect(settle(await setNewPassword("another lake, another lamp"))).toBe("/today");
  const renewals = account.cloud.requests.slice(asked).filter(({ line }) => line.includes("refresh_token"));
  expect(renewals).toEqual([]);
  vi.restoreAllMocks();
});

test("an authenticator is added with its own code, and any further one with one that works already", async () => {
  await account.signIn({ email: "finn@example.com" });
  const first = (await startEnroll("")).enrollment!;
  // What was never finished leaves nothing.
  const { factorId, secret } = (await startEnroll("")).enrollment!;
  expect(settle(await confirmEnroll(first.factorId, codeOf(first.secret)))).not.toBe(true);
  expect(settle(await confirmEnroll(factorId, "12 34"))).toBe("Enter the 6-digit code the app shows now.");
  expect(settle(await confirmEnroll(factorId, codeOf(secret)))).toBe(true);
  expect(await authState()).toMatchObject({ aal: "aal2", mfaEnabled: true, factors: [{ id: factorId }] });

  expect(settle(await removeFactor(factorId, codeOf(secret)))).toMatch(/^Keep one authenticator/);
  expect(settle(await startEnroll("000000"))).toMatch(/^That code didn't work/);
  const second = (await startEnroll(codeOf(secret))).enrollment!;
  await confirmEnroll(second.factorId, codeOf(second.secret));

  await signOut();
  expect(settle(await signIn("finn@example.com", PASSWORD, ""))).toBe("/login/verify");
  expect(settle(await startEnroll(codeOf(secret)))).toBe("Enter your two-factor code first.");
  await expect(changePassword(PASSWORD, "another lake, another lamp", codeOf(secret))).rejects.toThrow(
    "Finish signing in with your two-factor code first.",
  );

  // The older one is tried first. Had the service had enough of that, the newer one would only make it worse.
  account.cloud.failNext(`POST /auth/v1/factors/${factorId}`, TOO_MANY);
  const asked = account.cloud.requests.length;
  expect(settle(await enterCode(codeOf(second.secret), "", ""))).toMatch(/^Too many tries/);
  expect(account.cloud.requests.slice(asked).filter(({ line }) => line.includes(second.factorId))).toEqual(
    [],
  );
  expect(settle(await enterCode(codeOf(second.secret), "", ""))).toBe("/today");

  const third = (await startEnroll(codeOf(second.secret))).enrollment!;
  await confirmEnroll(third.factorId, codeOf(third.secret));
  expect(settle(await removeFactor(factorId, codeOf(secret)))).toMatch(/^That code didn't work/);
  expect(settle(await removeFactor(factorId, codeOf(third.secret)))).toBe("Authenticator removed.");
  const fourth = (await startEnroll(codeOf(second.secret))).enrollment!;
  await confirmEnroll(fourth.factorId, codeOf(fourth.secret));
  const names = (await authState())!.factors.map(({ friendly_name: name }) => name?.replace(/ ·.*/, ""));
  expect(names).toEqual(["Authenticator 2", "Authenticator 3", "Authenticator 4"]);
});

test("a code that comes after that of another device reads that its sign-in has ended", async () => {
  const { secret } = await account.signIn({ email: "uma@example.com", code: "due" });
  await account.cloud.signIn({ email: "uma@example.com", code: "given" });
  expect(settle(await enterCode(codeOf(secret!), "", ""))).toBe(
    "This sign-in has ended meanwhile. Sign in again.",
  );
});

test("a backup code stands in for an authenticator once", async () => {
  await account.signIn({ email: "gus@example.com", code: "due", backupCodes: ["aaaa-bbbb"] });
  expect(settle(await enterBackupCode("bbbb-aaaa", ""))).toBe("That backup code didn't work.");
  expect(settle(await enterBackupCode(" aaaa-bbbb ", ""))).toBe("/today");
  await account.signIn({ email: "gus@example.com", code: "due" });
  expect(settle(await enterBackupCode("aaaa-bbbb", ""))).toBe("That backup code didn't work.");
});

test("signing out cuts off the agents here and leaves other computers signed in; signing out all ends them", async () => {
  const other = await account.cloud.signIn({ email: "hana@example.com" });
  const lives = async () => {
    const headers = { apikey: account.cloud.key, Authorization: `Bearer ${other.session.access_token}` };
    return (await fetch(`${account.cloud.url}/auth/v1/user`, { headers })).ok;
  };
  await account.signIn({ email: "hana@example.com" });
  await authState();
  issueSessionToken("0123456789abcdef", 1);
  const folder = sessionFolder("0123456789abcdef");
  await signOut();
  expect([existsSync(folder), deviceConfig().sessionTokens, await lives()]).toEqual([false, {}, true]);

  await account.signIn({ email: "hana@example.com" });
  issueSessionToken("0123456789abcdef", 1);
  account.cloud.failNext("POST /auth/v1/logout");
  expect(settle(await signOutEverywhere())).toBe("Internal error");
  expect([await authState(), Object.keys(deviceConfig().sessionTokens)]).toEqual([
    expect.objectContaining({ aal: "aal1" }),
    [expect.any(String)],
  ]);
  expect(settle(await signOutEverywhere())).toBe("/login");
  expect([await authState(), deviceConfig().sessionTokens, await lives()]).toEqual([null, {}, false]);
});

test("without the service an expired sign-in ends here all the same, and a later one stays", async () => {
  const { email } = await account.signIn({ email: "ivo@example.com", expired: true });
  const silence = "Tavrenly Cloud doesn't answer. Try again in a moment.";
  await account.cloud.whileStopped(async () => {
    const began = performance.now();
    await signOut();
    expect(performance.now() - began, "the service's client would try for half a minute").toBeLessThan(
      20_000,
    );
    expect(existsSync(sessionFile())).toBe(false);
    expect(settle(await signIn(email, PASSWORD, ""))).toBe(silence);
    expect(settle(await sendReset(email))).toBe(silence);
  });
  const paused = new Response("<!doctype html>", { status: 540 });
  vi.spyOn(globalThis, "fetch").mockResolvedValueOnce(paused);
  expect(settle(await signIn(email, PASSWORD, ""))).toBe(silence);
  expect(settle(await signIn(email, PASSWORD, ""))).toBe("/today");
});

test("a sign-in stays whose renewal was refused by whatever stands before the service, or for a moment", async () => {
  const strangers = [401, 402, 408, 540, 544].map((status) => ({ status }));
  for (const refusal of [TOO_MANY, { status: 403, code: "" }, ...strangers]) {
    const { email } = await account.signIn({ email: "ivo@example.com", expired: true });
    account.cloud.failNext("POST /auth/v1/token?grant_type=refresh_token", refusal);
    expect((await authState())?.user.email, JSON.stringify(refusal)).toBe(email);
  }
});

test("with a data key the disk doesn't tell who is signed in", async () => {
  vi.stubEnv("OMBRISK_DATA_KEY", randomBytes(32).toString("base64"));
  const { email } = await account.cloud.signIn({ email: "olaf@example.com" });
  await signIn(email, PASSWORD, "");
  expect(readFileSync(sessionFile(), "utf8")).toMatch(/^tavrenly-encrypted-v1:[\w+/=]+$/);
  expect((await authState())?.user.email).toBe(email);
  vi.stubEnv("OMBRISK_DATA_KEY", "");
});

test("a sign-in that ended elsewhere is none any more", async () => {
  const { id } = await account.signIn({ email: "jana@example.com" });
  await account.cloud.database.query("delete from auth.sessions where user_id = $1", [id]);
  expect(await authState()).toBeNull();
  await account.signIn({ email: "jana@example.com", expired: true });
  await account.cloud.database.query("delete from auth.sessions where user_id = $1", [id]);
  expect(await authState()).toBeNull();
  await account.signIn({ email: "jana@example.com" });
  await account.cloud.database.query("delete from auth.users where id = $1", [id]);
  expect(await authState()).toBeNull();
  expect(existsSync(sessionFile())).toBe(false);
});

test("an account is deleted for a password, a code or the link of the last minutes, and for nothing less", async () => {
  const exists = async (email: string) =>
    (await account.cloud.database.query("select from auth.users where email = $1", [email])).rows.length ===
    1;
  const signIns = async (id: string) =>
    (await account.cloud.database.query("select from auth.sessions where user_id = $1", [id])).rows.length;

  const kim = await account.signIn({ email: "kim@example.com", minutesAgo: 10 });
  expect(settle(await deleteAccount(PASSWORD, "other@example.com"))).toBe(
    "Type your account's email to confirm.",
  );
  expect(settle(await deleteAccount("wrong", " Kim@example.com"))).toBe(
    "That password didn't work. You can confirm by email instead.",
  );
  account.cloud.failNext("POST /auth/v1/token?grant_type=password", TOO_MANY);
  expect(settle(await deleteAccount(PASSWORD, kim.email))).toMatch(/^Too many tries/);
  expect(settle(await deleteAccount("", kim.email))).toMatch(/^Confirm with your current password/);
  expect([await exists(kim.email), await signIns(kim.id)]).toEqual([true, 1]);
  expect(settle(await deleteAccount(PASSWORD, kim.email))).toBe("/login");
  expect([await exists(kim.email), await authState()]).toEqual([false, null]);

  const lea = await account.signIn({ email: "lea@example.com", minutesAgo: 10 });
  await sendDeletionLink();
  await openLink(mailTo(lea.email));
  expect(takeNext()).toBe("/settings/account");
  expect(settle(await deleteAccount("", lea.email))).toBe("/login");

  const max = await account.signIn({ email: "max@example.com", code: "given", minutesAgo: 10 });
  expect(settle(await sendDeletionLink())).toBe("Use your authenticator code to confirm account deletion.");
  expect(settle(await deleteAccount(PASSWORD, max.email))).toMatch(/^Enter the 6-digit code/);
  expect(settle(await deleteAccount(codeOf(max.secret!), max.email))).toBe("/login");
  expect([await exists(lea.email), await exists(max.email)]).toEqual([false, false]);
});

test("who may control computers is the account's to say", async () => {
  expect(await computerAccessProblem()).toBeNull();
  await account.signIn({ email: "nia@example.com" });
  expect(await computerAccessProblem()).toMatch(/^Set up two-factor sign-in in Settings/);
  const { enrollment } = await startEnroll("");
  await confirmEnroll(enrollment!.factorId, codeOf(enrollment!.secret));
  expect(await computerAccessProblem()).toMatch(/^To control computers .* sign out and sign in again/);
  await signOut();
  await signIn("nia@example.com", PASSWORD, "");
  expect(await computerAccessProblem()).toBe("Finish signing in with your two-factor code first.");
  await enterCode(codeOf(enrollment!.secret), "", "");
  expect(await computerAccessProblem()).toBeNull();
  account.cloud.failNext("POST /rest/v1/rpc/can_control_computers");
  expect(await computerAccessProblem()).toMatch(/^Couldn't verify access/);
});
