import { expect, test } from "vitest";
import { startApp } from "./app.ts";

test("the address for the first visit unlocks a browser, and nothing else does", async () => {
  const app = await startApp({ seed: "empty" });
  const locked = await fetch(`${app.url}/today`);
  expect([locked.status, await locked.text()]).toEqual([401, expect.stringContaining("its own window")]);

  const unlocked = await fetch(`${app.url}/unlock?key=${app.key}`, { redirect: "manual" });
  expect([unlocked.status, unlocked.headers.get("location")]).toEqual([307, "/today"]);
  const cookie = unlocked.headers.getSetCookie()[0]!.split(";")[0]!;
  expect((await fetch(`${app.url}/today`, { headers: { cookie } })).status).not.toBe(401);
});
