import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { deviceConfig, updateDevice } from "./config.ts";
import { sessionFolder } from "./session-files.ts";
import {
  cutOffExpired,
  hasSessionToken,
  issueSessionToken,
  principalFor,
  revokeAllSessionTokens,
  revokeSessionTokens,
  rotateOwnerToken,
  usagePrincipalOf,
} from "./tokens.ts";

const [ONE, TWO] = ["0123456789abcdef", "fedcba9876543210"];
const folder = mkdtempSync(join(tmpdir(), "tokens-"));
process.env.OMBRISK_DB = join(folder, "ombrisk.db");

beforeEach(() => vi.useFakeTimers({ now: new Date("2026-03-06T10:00:00") }));
afterEach(() => {
  vi.useRealTimers();
  revokeAllSessionTokens();
});

test("the owner token is the user's until a new one is made", () => {
  const { ownerToken } = deviceConfig();
  expect(principalFor(ownerToken)).toEqual({ kind: "owner" });
  for (const other of ["", `${ownerToken}x`, `x${ownerToken.slice(1)}`])
    expect(principalFor(other)).toBeNull();
  expect(principalFor(rotateOwnerToken())).toEqual({ kind: "owner" });
  expect(principalFor(ownerToken)).toBeNull();

  updateDevice({ ownerToken: "a".repeat(200) });
  expect(principalFor("a".repeat(200))).toEqual({ kind: "owner" });
  updateDevice({ ownerToken: "a".repeat(201) });
  expect(principalFor("a".repeat(201))).toBeNull();
});

test("a session has one token, which lasts a day and is never written down", () => {
  const first = issueSessionToken(ONE, 7);
  const second = issueSessionToken(ONE, 7);
  const files = sessionFolder(ONE);
  const other = issueSessionToken(TWO, 8);
  expect(second).toMatch(/^tns_[\w-]{43}$/);
  expect(principalFor(first)).toBeNull();
  expect(principalFor(second)).toEqual({ kind: "session", sessionId: ONE, taskId: 7 });
  expect(readFileSync(join(folder, "device.json"), "utf8")).not.toContain(second);
  expect(Object.values(deviceConfig().sessionTokens)[0]).toMatchObject({ issuedAt: "2026-03-06T10:00:00" });

  revokeSessionTokens([TWO]);
  expect(principalFor(other)).toBeNull();
  vi.advanceTimersByTime(24 * 60 * 60 * 1000 - 1);
  expect(principalFor(second)).not.toBeNull();
  vi.advanceTimersByTime(1);
  expect(principalFor(second)).toBeNull();
  expect([deviceConfig().sessionTokens, existsSync(files)]).toEqual([{}, false]);
});

test("a token that has ended stays known as a session's, unlike one that never was", () => {
  const isKnown = (token: string) => hasSessionToken(new Headers({ authorization: `Bearer ${token}` }));
  const token = issueSessionToken(ONE, 7);
  expect([isKnown(token), isKnown(token.replace(/.$/, "_")), isKnown("")]).toEqual([true, false, false]);
  revokeSessionTokens([ONE]);
  vi.advanceTimersByTime(48 * 60 * 60 * 1000);
  expect(isKnown(token)).toBe(true);
});

test("what a session used still counts for two minutes after its token has ended", () => {
  const used = (token: string) => usagePrincipalOf(new Headers({ authorization: `Bearer ${token}` }));
  const token = issueSessionToken(ONE, 7);
  const session = { kind: "session", sessionId: ONE, taskId: 7 };
  const next = issueSessionToken(ONE, 7);
  revokeSessionTokens([ONE]);
  expect([used(token), used(next), principalFor(next)]).toEqual([session, session, null]);
  vi.advanceTimersByTime(2 * 60 * 1000);
  expect([used(token), used(next), used("tns_other")]).toEqual([null, null, null]);

  const forgotten = issueSessionToken(TWO, 8);
  vi.advanceTimersByTime(25 * 60 * 60 * 1000);
  expect(used(forgotten)).toBeNull();
});

test("a token that nobody presents goes after its day, with what its session was started with", () => {
  for (const [task, id] of [ONE, TWO].entries()) issueSessionToken(id, task);
  const files = [ONE, TWO].map(sessionFolder);
  vi.advanceTimersByTime(24 * 60 * 60 * 1000);
  // It goes on the next day: what it is started with now is being written.
  issueSessionToken(TWO, 1);
  cutOffExpired();
  expect(Object.values(deviceConfig().sessionTokens)).toMatchObject([{ sessionId: TWO }]);
  expect(files.map((path) => existsSync(path))).toEqual([false, true]);
});

test("a token ends at once, also when the disk is full", () => {
  const token = issueSessionToken(ONE, 7);
  const log = vi.spyOn(console, "error").mockReturnValue();
  const inTheWay = join(folder, `device.json.${process.pid}.tmp`);
  mkdirSync(inTheWay);
  revokeSessionTokens([ONE]);
  expect([principalFor(token), log.mock.calls.length]).toEqual([null, 1]);
  rmSync(inTheWay, { recursive: true });
  updateDevice({ terminal: "cmd" });
  expect(readFileSync(join(folder, "device.json"), "utf8")).not.toContain(ONE);
});
