import { createClient, type SupabaseClient } from "@supabase/supabase-js";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { type Cloud, startCloud } from "../server.ts";
import { codeOf } from "./codes.ts";

const PASSWORD = "three quiet otters";
const RETURN = "http://127.0.0.1:4319/auth/callback?next=%2Ftoday";

let cloud: Cloud;
beforeAll(async () => {
  cloud = await startCloud();
});
afterAll(() => cloud.stop());

/** A planner on a computer of its own. */
function planner(stored: Record<string, string> = {}) {
  const storage = {
    getItem: (key: string) => stored[key] ?? null,
    setItem: (key: string, value: string) => void Object.assign(stored, { [key]: value }),
    removeItem: (key: string) => void delete stored[key],
  };
  const { auth } = createClient(cloud.url, cloud.key, {
    auth: {
      storage,
      flowType: "pkce",
      autoRefreshToken: false,
      detectSessionInUrl: false,
      experimental: { recoveryCodes: true, appendPkceFlowIdToRedirects: true },
    },
  });
  return { auth, stored };
}

/** What a browser brings back from an address of the service. */
async function opened(address: string) {
  const answer = await fetch(address, { redirect: "manual" });
  const back = new URL(answer.headers.get("location")!);
  return { at: `${back.origin}${back.pathname}`, ...Object.fromEntries(back.searchParams) } as Record<
    string,
    string
  >;
}

function comeBack(auth: SupabaseClient["auth"], { code, sb_flow_id: flowId }: Record<string, string>) {
  return auth.exchangeCodeForSession(code!, { flowId });
}

async function methods(auth: SupabaseClient["auth"]) {
  const { data } = await auth.getClaims();
  return {
    aal: data?.claims.aal,
    by: data?.claims.amr?.map((entry) => (typeof entry === "string" ? entry : entry.method)),
  };
}

test("a new account begins with the link sent to its address", async () => {
  const { auth } = planner();
  const credentials = { email: "New@example.com", password: PASSWORD };
  const weak = await auth.signUp({ ...credentials, password: "otters" });
  expect(weak.error?.code).toBe("weak_password");
  const { data } = await auth.signUp({ ...credentials, options: { emailRedirectTo: RETURN } });
  expect(data.session).toBeNull();
  expect((await auth.signInWithPassword(credentials)).error?.message).toBe("Email not confirmed");

  const mail = cloud.mailbox.at(-1)!;
  expect(mail).toMatchObject({ to: "new@example.com", about: "signup" });
  const back = await opened(mail.link);
  expect(back).toMatchObject({ at: "http://127.0.0.1:4319/auth/callback", next: "/today" });
  const elsewhere = await comeBack(planner().auth, back);
  expect(elsewhere.error?.code).toBe("pkce_code_verifier_not_found");
  expect((await comeBack(auth, back)).data.user?.email).toBe("new@example.com");
  expect(await methods(auth)).toEqual({ aal: "aal1", by: ["email/signup"] });

  expect(await opened(mail.link)).toMatchObject({ next: "/today", error_code: "otp_expired" });
  const wrong = await auth.signInWithPassword({ ...credentials, password: "two quiet otters" });
  expect(wrong.error?.message).toBe("Invalid login credentials");
  expect((await auth.signInWithPassword(credentials)).error).toBeNull();
  const again = await auth.signUp(credentials);
  expect([again.error, again.data.session, cloud.mailbox.at(-1)]).toEqual([null, null, mail]);
});

test("Google signs a test person in, and only at an address that the service knows", async () => {
  const { auth } = planner();
  const { data } = await auth.signInWithOAuth({ provider: "google", options: { redirectTo: RETURN } });
  expect((await comeBack(auth, await opened(data.url!))).data.user?.email).toBe("grace@example.com");
  expect((await methods(auth)).by).toEqual(["oauth"]);

  const backFrom = async (redirectTo: string) => {
    const left = await auth.signInWithOAuth({ provider: "google", options: { redirectTo } });
    return (await opened(left.data.url!)).at;
  };
  cloud.setSite("https://plan.example.com");
  onTestFinished(() => cloud.setSite("http://127.0.0.1:4319"));
  expect(await backFrom("https://plan.example.com/auth/callback?next=%2Ftoday")).toBe(
    "https://plan.example.com/auth/callback",
  );
  expect(await backFrom("https://example.org/auth/callback")).toBe("https://plan.example.com/");
});

test("a forgotten password is replaced by way of a link, and ends the other sign-ins", async () => {
  const { email, password, stored } = await cloud.signIn({ email: "forgetful@example.com" });
  const { auth } = planner();
  await auth.resetPasswordForEmail(email, { redirectTo: RETURN });
  await comeBack(auth, await opened(cloud.mailbox.at(-1)!.link));
  expect((await methods(auth)).by).toEqual(["recovery"]);
  const same = await auth.updateUser({ password });
  expect(same.error?.message).toBe("New password should be different from the old password.");
  expect((await auth.updateUser({ password: PASSWORD })).error).toBeNull();

  const other = planner(stored);
  expect((await other.auth.getUser()).error?.name).toBe("AuthSessionMissingError");
  expect(other.stored).toEqual({});

  await auth.signInWithPassword({ email, password: PASSWORD });
  expect((await auth.updateUser({ password })).error?.code).toBe("current_password_required");
  expect((await auth.updateUser({ password, current_password: PASSWORD })).error).toBeNull();
});

test("an authenticator's code raises a sign-in, and ends those that have given none", async () => {
  const laptop = planner((await cloud.signIn({ email: "careful@example.com" })).stored);
  const { auth } = planner((await cloud.signIn({ email: "careful@example.com" })).stored);
  const { data } = await auth.mfa.enroll({ factorType: "totp", issuer: "Tavrenly", friendlyName: "Phone" });
  const { id: factorId, totp } = data!;
  expect(totp.qr_code).toContain("<svg");
  const wrong = await auth.mfa.challengeAndVerify({ factorId, code: codeOf(totp.secret, 0) });
  expect(wrong.error?.message).toBe("Invalid TOTP code entered");
  expect((await auth.mfa.challengeAndVerify({ factorId, code: codeOf(totp.secret) })).error).toBeNull();
  expect(await methods(auth)).toEqual({ aal: "aal2", by: ["totp", "password"] });
  expect((await laptop.auth.getUser()).data.user).toBeNull();

  const { email, password } = await cloud.signIn({
    email: "careful@example.com",
    backupCodes: ["abcd-efgh"],
  });
  await laptop.auth.signInWithPassword({ email, password });
  const refused = [
    await laptop.auth.updateUser({ password: PASSWORD, current_password: password }),
    await laptop.auth.mfa.enroll({ factorType: "totp", friendlyName: "Tablet" }),
    await laptop.auth.mfa.unenroll({ factorId }),
    await laptop.auth.mfa.recoveryCodes.verify({ code: "abcd-efgi" }),
  ];
  const aal = "insufficient_aal";
  expect(refused.map(({ error }) => error?.code)).toEqual([aal, aal, aal, "mfa_verification_failed"]);
  expect((await laptop.auth.mfa.recoveryCodes.verify({ code: "abcd-efgh" })).error).toBeNull();
  expect((await methods(laptop.auth)).by).toEqual(["mfa/recovery_code", "password"]);
  expect((await laptop.auth.mfa.recoveryCodes.verify({ code: "abcd-efgh" })).error).not.toBeNull();

  // The sign-in that this authenticator raised needs another code from now on.
  await laptop.auth.mfa.unenroll({ factorId });
  await auth.refreshSession();
  expect((await methods(auth)).aal).toBe("aal1");
});

test("an expired sign-in is renewed once for all who ask at the same time", async () => {
  const { stored, session } = await cloud.signIn({ expired: true });
  const [one, two] = [planner({ ...stored }), planner({ ...stored })];
  const renewed = await Promise.all([one.auth.getSession(), two.auth.getSession()]);
  const tokens = renewed.map(({ data }) => data.session?.refresh_token);
  expect(tokens[0]).toBe(tokens[1]);
  expect(tokens[0]).not.toBe(session.refresh_token);

  const later = () =>
    cloud.database.query("update auth.refresh_tokens set updated_at = now() - interval '11 seconds'");
  await later();
  // As if the answer had been lost.
  const again = planner({ ...stored });
  expect((await again.auth.getSession()).data.session?.refresh_token).toBe(tokens[0]);

  await one.auth.refreshSession();
  await later();
  vi.spyOn(console, "warn").mockReturnValue();
  const late = planner({ ...stored });
  expect((await late.auth.getSession()).error?.code).toBe("refresh_token_already_used");
  expect(late.stored).toEqual({});
  expect((await one.auth.getUser()).data.user).toBeNull();
});

test("signing out ends one sign-in or all", async () => {
  const computers = [];
  for (const _ of "abc")
    computers.push(planner((await cloud.signIn({ email: "mobile@example.com" })).stored));
  const [desk, laptop, lost] = computers.map(({ auth }) => auth);
  await desk!.signOut({ scope: "local" });
  expect((await laptop!.getUser()).data.user).not.toBeNull();
  await laptop!.signOut({ scope: "global" });
  expect((await lost!.getUser()).data.user).toBeNull();

  const gone = planner((await cloud.signIn({ email: "mobile@example.com" })).stored);
  await cloud.database.query("delete from auth.users where email = 'mobile@example.com'");
  expect((await gone.auth.getUser()).error?.code).toBe("user_not_found");
});
