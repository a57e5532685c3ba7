import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { type Cloud, startCloud } from "../../tools/cloud/server.ts";
import { codeOf } from "../../tools/cloud/sign-in/codes.ts";
import { deviceConfig, updateDevice } from "../device/config.ts";
import { sessionFolder } from "../device/session-files.ts";
import { issueSessionToken } from "../device/tokens.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { confirmEnroll, removeFactor, startEnroll } from "./authenticators.ts";
import { authState, readAuthState } from "./connection.ts";
import { changePassword, sendReset, setNewPassword } from "./password.ts";
import { finishRoundTrip } from "./round-trip.ts";
import { enterBackupCode, enterCode, signIn, signInWithGoogle, signUp } from "./sign-in.ts";
import { signOut, signOutEverywhere } from "./sign-out.ts";

const PASSWORD = "a lake, a lamp, a ladder";

let cloud: Cloud;
let folder: string;

beforeAll(async () => {
  cloud = await startCloud();
  vi.stubEnv("SUPABASE_URL", cloud.url);
  vi.stubEnv("SUPABASE_PUBLISHABLE_KEY", cloud.key);
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await cloud.stop();
});
beforeEach(() => {
  folder = freshStart();
});

const sessionFile = () => join(folder, "session.json");

/** Somebody whose sign-in this computer kept when it started. */
async function startAs(options?: Parameters<Cloud["signIn"]>[0]) {
  const person = await cloud.signIn(options);
  writeFileSync(sessionFile(), JSON.stringify(person.stored));
  return person;
}

/** Opens the address as a browser does, up to its return to the planner. */
async function openLink(address: string): Promise<string> {
  const response = await fetch(address, { redirect: "manual" });
  return finishRoundTrip(new URL(response.headers.get("location")!).searchParams);
}

const mailTo = (address: string) => cloud.mailbox.findLast(({ to }) => to === address)!.link;

test("an account begins with its e-mailed link, and goes on with its password", async () => {
  expect(await signUp(" Eve@Example.com", PASSWORD, "")).toMatchObject({
    ok: true,
    message: expect.stringMatching(/^If eve@example\.com can get an account/),
  });
  expect(await signIn("eve@example.com", PASSWORD, "")).toMatchObject({
    error: "Confirm your email first: open the link we sent you.",
  });
  const link = mailTo("eve@example.com");
  expect(await openLink(link)).toBe("/auth/done");
  expect((await authState())?.user.email).toBe("eve@example.com");
  expect(decodeURIComponent(await openLink(link))).toContain("your email is confirmed and you can sign in.");

  await signOut();
  expect(await authState()).toBeNull();
  expect(existsSync(sessionFile())).toBe(false);
  expect(await signIn("eve@example.com", "wrong", "")).toEqual({
    ok: false,
    error: "That email and password don't match an account.",
  });
  // The desktop's window goes on to what the link left for it.
  expect(await signIn("eve@example.com", PASSWORD, "/settings/account")).toMatchObject({
    redirect: "/today",
  });
});
