import { expect, test, vi } from "vitest";
import { asOneRequest, oncePerRequest } from "./request.ts";

const framework = vi.hoisted(() => ({ request: null as object | null }));
vi.mock("next/headers.js", async (original) => {
  const { headers } = await original<typeof import("next/headers.js")>();
  return { headers: async () => framework.request ?? headers() };
});

test("a value is read once for each request, its failure too, and anew by background work", async () => {
  let reads = 0;
  const read = oncePerRequest(async () => {
    reads += 1;
    if (reads > 1) throw new Error(`read ${reads}`);
    return reads;
  });
  framework.request = {};
  expect(await Promise.all([read(), read()])).toEqual([1, 1]);
  framework.request = {};
  await expect(read()).rejects.toThrow("read 2");
  await expect(read()).rejects.toThrow("read 2");
  framework.request = null;
  await expect(read()).rejects.toThrow("read 3");
  await expect(read()).rejects.toThrow("read 4");
});

test("whoever has just changed the value reads it anew, for all that follows in the request", async () => {
  let value = "before";
  const read = oncePerRequest(async () => value);
  framework.request = {};
  expect(await read()).toBe("before");
  value = "after";
  expect([await read(), await read.anew(), await read()]).toEqual(["before", "after", "after"]);
});

test("an answer for one caller goes by what the request knows, and tells it nothing", async () => {
  let reads = 0;
  const read = oncePerRequest(async () => ++reads);
  framework.request = {};
  expect([await read.passing(), await read.passing(), await read(), await read.passing()]).toEqual([
    1, 2, 3, 3,
  ]);
});

test("background work counts as one request as long as it goes on", async () => {
  framework.request = null;
  let reads = 0;
  const read = oncePerRequest(async () => ++reads);
  const work = () =>
    asOneRequest(async () => {
      const later = Promise.withResolvers<void>();
      return { seen: [await read(), await read()], end: later.resolve, after: later.promise.then(read) };
    });
  const [one, other] = [await work(), await work()];
  expect([one.seen, other.seen]).toEqual([
    [1, 1],
    [2, 2],
  ]);
  one.end();
  expect(await one.after).toBe(3);
});
