import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { deviceConfig, updateDevice } from "../device/config.ts";
import { issueSessionToken } from "../device/tokens.ts";
import { inAccount } from "../store/both-stores.testing.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { accountRows, supabase } from "./client.ts";
import { authState, requireAal2, requirePlannerAccess, usesCloud } from "./connection.ts";
import { signInNews } from "./sign-in-news.ts";

const account = inAccount();
let folder: string;
beforeEach(() => {
  folder = freshStart();
});

const file = () => join(folder, "session.json");

test("a stored sign-in says who it is and how far it goes", async () => {
  const ada = await account.signIn();
  expect(await authState()).toMatchObject({
    user: { id: ada.id, email: "ada@example.com" },
    aal: "aal1",
    mfaEnabled: false,
    factors: [],
    amr: [{ method: "password" }],
    clientId: null,
  });
  expect((await requirePlannerAccess()).sessionId).toEqual(expect.any(String));
  await expect(requireAal2()).rejects.toThrow("Finish signing in with your two-factor code first.");

  await account.signIn({ email: "bob@example.com", code: "due", backupCodes: ["one"] });
  expect(await authState()).toMatchObject({ factors: [{ factor_type: "totp" }], hasRecoveryCodes: true });
  await expect(requirePlannerAccess()).rejects.toThrow("Finish signing in");
  await account.signIn({ email: "bob@example.com", code: "given" });
  expect(await requireAal2()).toMatchObject({ aal: "aal2", mfaEnabled: true });
});

test("a sign-in that can't be verified says so, and opens no plan", async () => {
  const unverified = "Couldn't verify your Tavrenly sign-in. Try again in a moment, or sign out.";
  await account.signIn({ expired: true });
  await account.cloud.whileStopped(async () => {
    await expect(usesCloud()).rejects.toThrow(unverified);
  });
  await vi.waitFor(async () => expect(await usesCloud()).toBe(true), 10_000);

  await account.signIn({ expired: true });
  const now = Date.now;
  vi.spyOn(globalThis, "fetch").mockImplementationOnce(async () => {
    // The client tries for half a minute.
    vi.spyOn(Date, "now").mockImplementation(() => now() + 31_000);
    throw new TypeError("fetch failed");
  });
  await expect(usesCloud()).rejects.toThrow(unverified);
  expect(await usesCloud(), "once the service is back, so is the plan").toBe(true);
  vi.restoreAllMocks();

  const { stored } = await account.signIn();
  const session = JSON.parse(stored["sb-127-auth-token"]);
  const claims = Buffer.from('{"sub":"somebody"}').toString("base64url");
  const foreign = { ...session, access_token: session.access_token.replace(/\..+\./, `.${claims}.`) };
  writeFileSync(file(), JSON.stringify({ "sb-127-auth-token": JSON.stringify(foreign) }));
  await expect(usesCloud()).rejects.toThrow("Your Tavrenly sign-in could not be read.");
});

test("on a computer whose clock is slow, a sign-in is renewed once the service takes its token no more", async () => {
  const { stored } = await account.signIn({ expired: true });
  const session = JSON.parse(stored["sb-127-auth-token"]);
  session.expires_at += 600;
  writeFileSync(file(), JSON.stringify({ "sb-127-auth-token": JSON.stringify(session) }));
  expect((await requirePlannerAccess()).user.id).toBe(session.user.id);
});

test("what ends with a sign-in on this computer is told, and its file goes", async () => {
  const told: string[] = [];
  signInNews.listen((change) => told.push(change));
  await account.signIn();
  writeFileSync(file(), JSON.stringify({ ...JSON.parse(readFileSync(file(), "utf8")), other: "kept" }));
  issueSessionToken("0123456789abcdef", 1);
  await authState();
  expect(told, "a start finds the sign-in as it was").toEqual([]);
  await (await supabase()).auth.signOut({ scope: "local" });
  expect(JSON.parse(readFileSync(file(), "utf8"))).toEqual({ other: "kept" });
  expect(told).toContain("ended");
  expect(deviceConfig().sessionTokens).toEqual({});
  expect(await authState()).toBeNull();

  updateDevice({ withoutAccount: true });
  // It works on this computer's plan, and not on that of the account.
  issueSessionToken("fedcba9876543210", 1);
  const { email, password } = await account.cloud.signIn();
  await (await supabase()).auth.signInWithPassword({ email, password });
  expect(told.at(-1)).toBe("began");
  const { withoutAccount, sessionTokens, cutOff } = deviceConfig();
  expect([withoutAccount, sessionTokens, cutOff?.local?.[0]]).toEqual([false, {}, "fedcba9876543210"]);
  writeFileSync(file(), JSON.stringify({ ...JSON.parse(readFileSync(file(), "utf8")), other: undefined }));
  await (await supabase()).auth.signOut({ scope: "local" });
  expect(existsSync(file())).toBe(false);
});

test("texts that Postgres refuses arrive without what it refuses", async () => {
  await account.signIn();
  const text = 'A\0 "b" \\u0000 \ud83d and 🙂';
  const row = { topic: "Texts", text, updated_at: "" };
  const { data } = await accountRows().from("preferences").insert(row).select("text").single();
  expect(data?.text).toBe('A "b" \\u0000  and 🙂');
  expect((await accountRows().from("preferences").select("id").eq("topic", "Te\0xts")).data).toHaveLength(1);
});
