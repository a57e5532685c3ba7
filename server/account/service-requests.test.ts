import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { patiently } from "./service-requests.ts";

const TASKS = "https://plan.example.com/rest/v1/tasks";

/** What the service is asked; it answers when the test does. */
let asked: { signal: AbortSignal; answer(status: number): void; fail(): void }[];

beforeEach(() => {
  vi.useFakeTimers();
  asked = [];
  vi.stubGlobal("fetch", (_: string, { signal }: { signal: AbortSignal }) => {
    const { promise, resolve, reject } = Promise.withResolvers<Response>();
    signal.addEventListener("abort", () => reject(signal.reason));
    asked.push({
      signal,
      answer: (status) => resolve(new Response(null, { status })),
      fail: () => reject(new Error("unreachable")),
    });
    return promise;
  });
});
afterEach(() => {
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const given = () => asked.map(({ signal }) => signal.aborted);

test("a busy service is asked again, and what it answers first counts, if to the first question", async () => {
  const reading = patiently(TASKS);
  const saving = patiently(TASKS.replace("tasks", "rpc/save_together"), { method: "POST" });
  const adding = patiently(TASKS, { method: "POST" });
  const consenting = patiently("https://plan.example.com/auth/v1/oauth/authorizations/a1");
  const all = [reading, saving, adding, consenting];
  await vi.advanceTimersByTimeAsync(60_000);
  expect(given()).toEqual(Array(8).fill(false));
  for (const { answer } of asked.slice(0, 4)) answer(201);
  expect((await Promise.all(all)).map(({ status }) => status)).toEqual([201, 201, 201, 201]);
  expect(given()).toEqual([false, false, false, false, true, true, true, true]);
});

test("a hiccup is asked about soon, and counts only once nothing better can come", async () => {
  for (const status of [408, 429, 540]) {
    asked = [];
    const reading = patiently(TASKS);
    await vi.advanceTimersByTimeAsync(2000);
    asked[1]!.answer(status);
    await vi.advanceTimersByTimeAsync(500);
    asked[2]!.answer(status);
    await vi.advanceTimersByTimeAsync(500);
    asked[0]!.answer(status === 540 ? 540 : 200);
    expect((await reading).status).toBe(status === 540 ? 540 : 200);
    expect(asked).toHaveLength(3);
  }
});

test("while the line is broken it is asked on, since what was asked before may never be answered", async () => {
  const saving = patiently(TASKS.replace("tasks", "rpc/save_together"), { method: "POST" });
  await vi.advanceTimersByTimeAsync(2000);
  for (let tries = 1; tries < 9; tries++) {
    asked[tries]!.fail();
    await vi.advanceTimersByTimeAsync(250);
  }
  asked.at(-1)!.answer(200);
  expect((await saving).status).toBe(200);
});

test("whoever waits no longer leaves nothing behind", async () => {
  const page = new AbortController();
  const reading = patiently(TASKS, { signal: page.signal });
  await vi.advanceTimersByTimeAsync(3000);
  page.abort(new Error("too late"));
  await expect(reading).rejects.toThrow("too late");
  expect(given()).toEqual([true, true]);
});
