import { createClient } from "@supabase/supabase-js";
import { expect, onTestFinished, test } from "vitest";
import { startCloud } from "./server.ts";

test("a test sees what is asked, and has the service fail, stay far away or go for a while", async () => {
  const cloud = await startCloud({ delay: 40 });
  onTestFinished(cloud.stop);
  const { session, email, password } = await cloud.signIn({ code: "given" });
  const rows = createClient(cloud.url, cloud.key, {
    accessToken: async () => session.access_token,
    db: { retry: false },
  });
  const preference = { topic: "Tests", text: "Short", updated_at: "2026-03-05T07:30:00" };

  cloud.failNext("POST /rest/v1/preferences");
  expect((await rows.from("preferences").insert(preference)).status).toBe(500);
  await cloud.whileStopped(async () => {
    expect((await rows.from("preferences").insert(preference)).status).toBe(0);
  });
  expect((await rows.from("preferences").insert(preference)).status).toBe(201);

  const { auth } = createClient(cloud.url, cloud.key, { auth: { persistSession: false } });
  cloud.failNext("POST /auth/v1/token", {
    status: 429,
    code: "over_request_rate_limit",
    message: "Too many",
  });
  expect((await auth.signInWithPassword({ email, password })).error).toMatchObject({
    status: 429,
    message: "Too many",
  });
  const { data } = await auth.signInWithPassword({ email, password });
  expect(data.user?.factors).toMatchObject([{ factor_type: "totp", status: "verified" }]);

  const inserts = cloud.requests.filter(({ line }) => line === "POST /rest/v1/preferences");
  expect(inserts).toHaveLength(2);
  expect(inserts.every(({ began, ended }) => ended! - began > 35)).toBe(true);
});
