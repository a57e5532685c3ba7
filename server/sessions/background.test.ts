import { afterEach, expect, test, vi } from "vitest";
import type { AuthState } from "../account/connection.ts";
import { runEvery } from "./background.ts";

const signedIn = vi.hoisted(() => ({
  state: null as Partial<AuthState> | null,
  problem: null as string | null,
  version: null as string | null,
}));

vi.mock("../account/connection.ts", async (original) => ({
  ...(await original<object>()),
  authState: async () => signedIn.state,
  computerAccessProblem: async () => signedIn.problem,
  accountVersion: async () => signedIn.version,
}));

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("a job runs at every interval, unless it still runs, and goes on after a failure", async () => {
  vi.useFakeTimers();
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  const runs: PromiseWithResolvers<void>[] = [];
  const timer = runEvery(10, "counting", () => {
    runs.push(Promise.withResolvers());
    return runs.at(-1)!.promise;
  });
  await vi.advanceTimersByTimeAsync(35);
  expect(runs).toHaveLength(1);
  runs[0]!.reject(new Error("no"));
  await vi.advanceTimersByTimeAsync(10);
  runs[1]!.reject(Object.assign(new Error("nobody"), { name: "NotSignedIn" }));
  await vi.advanceTimersByTimeAsync(10);
  expect(runs).toHaveLength(3);
  expect(log.mock.calls).toEqual([["[ombrisk] counting failed", new Error("no")]]);
  clearInterval(timer);
});

test("with an account a job runs as far as the sign-in reaches", async () => {
  vi.useFakeTimers();
  const job = vi.fn(async () => {});
  const plannerJob = vi.fn(async () => {});
  const timers = [runEvery(10, "computer", job), runEvery(10, "planner", plannerJob, { planner: true })];
  const ran = async (state: Partial<AuthState>, problem: string | null) => {
    Object.assign(signedIn, { state, problem });
    vi.clearAllMocks();
    await vi.advanceTimersByTimeAsync(10);
    return [job.mock.calls.length, plannerJob.mock.calls.length];
  };
  expect(await ran({ aal: "aal1", mfaEnabled: false, clientId: null }, "Set up two-factor sign-in")).toEqual([
    0, 1,
  ]);
  expect(await ran({ aal: "aal1", mfaEnabled: true, clientId: null }, "Finish signing in")).toEqual([0, 0]);
  expect(await ran({ aal: "aal2", mfaEnabled: true, clientId: null }, null)).toEqual([1, 1]);
  timers.forEach(clearInterval);
});

test("a job that has nothing to do rests until its time is over or the account changes", async () => {
  vi.useFakeTimers();
  Object.assign(signedIn, { state: null, problem: null });
  const job = vi.fn(async () => 100);
  const timer = runEvery(10, "resting", job, { rests: true });
  const runsIn = async (time: number, version: string | null) => {
    signedIn.version = version;
    job.mockClear();
    await vi.advanceTimersByTimeAsync(time);
    return job.mock.calls.length;
  };
  expect(await runsIn(100, "1")).toBe(1);
  expect(await runsIn(20, "1")).toBe(1);
  expect(await runsIn(50, "2")).toBe(1);
  job.mockResolvedValue(0);
  expect(await runsIn(30, "3")).toBe(3);
  job.mockResolvedValue(100);
  expect(await runsIn(30, null)).toBe(3);
  clearInterval(timer);
});
