import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { createServer, get, request } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import { type App, newFolder, startApp } from "./app.ts";

let app: App;
beforeAll(async () => {
  app = await startApp({ seed: "empty" });
});

test("the address for the first visit unlocks a browser, and nothing else does", async () => {
  const locked = await fetch(`${app.url}/today`);
  expect([locked.status, await locked.text()]).toEqual([401, expect.stringContaining("its own window")]);

  const unlocked = await fetch(`${app.url}/unlock?key=${app.key}`, { redirect: "manual" });
  expect([unlocked.status, unlocked.headers.get("location")]).toEqual([307, "/today"]);
  const cookie = unlocked.headers.getSetCookie()[0]!.split(";")[0]!;
  expect((await fetch(`${app.url}/today`, { headers: { cookie } })).status).not.toBe(401);
});

test("a browser that is unlocked gives its key to no other server on this computer", async () => {
  const heard: (string | undefined)[] = [];
  const preview = createServer(({ headers }, response) => {
    heard.push(headers.cookie);
    response.end();
  });
  await once(preview.listen(0, "127.0.0.1"), "listening");
  const page = await app.open("/auth/done");
  await page.context().clearCookies();
  await page.goto(`/unlock?key=${app.key}`);
  await page.goto(`http://127.0.0.1:${(preview.address() as AddressInfo).port}`);
  expect(new Set(heard)).toEqual(new Set([undefined]));
  preview.close();
  await page.goto("/today");
  expect(new URL(page.url()).origin).toBe(app.site);

  // Browsers ask there first.
  const beside = createServer().listen(Number(new URL(app.url).port), "::1");
  await expect(once(beside, "listening")).rejects.toThrow();
});

test("a sign-in ends in the language of the planner's window", async () => {
  const language = async (path: string, cookie = "") =>
    /<html lang="(..)"/.exec(await (await fetch(app.url + path, { headers: { cookie } })).text())?.[1];
  expect(await language("/login", `tn_ui=${app.key}; tn_language=pl`)).toBe("pl");
  expect(await language("/auth/done")).toBe("pl");
  expect(await language("/login", `tn_ui=${app.key}`)).toBe("en");
  expect(await language("/auth/done")).toBe("en");
});

test("a request reaches the guard with its host and path as they were sent", async () => {
  const status = async (path: string, host = "LOCALHOST") => {
    const [response] = await once(get(new URL(path, app.url), { headers: { host } }), "response");
    response.resume();
    return response.statusCode;
  };
  expect(await status("/api/health")).toBe(200);
  expect(await status("/api/health", "127.0.0.1.example.com")).toBe(403);
  // Agents bring a token instead of the window's key: it is the endpoint that asks for it.
  const agent = await fetch(`${app.url}/api/mcp/`, { redirect: "manual" });
  expect(agent.headers.get("www-authenticate")).toBe("Bearer");
  expect([await status("/api/mcp/x"), await status("/sw.js/x"), await status("/brand")]).toEqual([
    401, 401, 401,
  ]);

  const manifest = await fetch(`${app.url}/manifest.webmanifest`);
  const text = await manifest.text();
  expect(text).toMatch(/^{"name":"Tavrenly","short_name":"Tavrenly","start_url":"\/today",/);
  const [icon] = JSON.parse(text).icons;
  expect((await fetch(new URL(icon.src, app.url))).headers.get("content-type")).toBe("image/png");
  expect(["cache-control", "content-security-policy"].map((name) => manifest.headers.get(name))).toEqual([
    "public, max-age=0, must-revalidate",
    null,
  ]);
});

test("who isn't known is refused before a body has arrived", async () => {
  const answerTo = async (path: string, authorization = "Bearer tns_unknown") => {
    const upload = request(new URL(path, app.url), { method: "POST", headers: { authorization } });
    upload.write("{");
    const [response] = await once(upload, "response");
    upload.destroy();
    return response.statusCode;
  };
  const hook = "/api/sessions/0123456789abcdef";
  const paths = ["/api/mcp", "/api/actions/createTaskAction", `${hook}/signal?kind=stop`, `${hook}/usage`];
  expect(await Promise.all(paths.map((path) => answerTo(path)))).toEqual([401, 401, 204, 200]);
});

test("a text that is too long to arrive whole is refused as such", async () => {
  const { actions } = await startApp({ seed: "empty", errors: "ignore" });
  const task = { title: "Task", description: "x".repeat(11_000_000) };
  await expect(actions.createTaskAction(task)).rejects.toThrow("too long");
});

test("the server proves that it knows the window key, which a hosted one doesn't have", async () => {
  const key = "0123456789abcdef0123456789abcdef";
  const [own, hosted] = await Promise.all([
    startApp({ seed: "empty", env: { OMBRISK_UI_SECRET: key } }),
    startApp({ seed: "empty", env: { OMBRISK_UI_SECRET: key, OMBRISK_MODE: "web", HOSTNAME: "127.0.0.1" } }),
  ]);
  expect(await (await fetch(`${own.url}/api/health?proof=abc`)).json()).toMatchObject({
    proof: "a60c859a6827c5ea576a48d8d368672fbfe4667c6a927428284a0cb3859cc1d6",
  });
  expect(await (await fetch(`${hosted.url}/api/health?proof=abc`)).json()).not.toHaveProperty("proof");

  const page = await fetch(`${hosted.url}/today?task=DEV-1`, { redirect: "manual" });
  expect([page.status, page.headers.get("location")]).toEqual([307, "/login"]);
  expect(existsSync(join(hosted.folder, "data/ui-key"))).toBe(false);
});

test("a plan that can't be opened says why on every page, and its file stays", async () => {
  const folder = newFolder();
  const plan = join(folder, "data/ombrisk.db");
  writeFileSync(plan, "x".repeat(5000));
  const page = await (await startApp({ folder, errors: "ignore" })).open("/settings/data");
  await page.getByText("The file of your plan is damaged.").waitFor();
  expect(readFileSync(plan, "utf8")).toBe("x".repeat(5000));
});

test("a server ends with the process that started it, however that one ends", async () => {
  const folder = mkdtempSync(join(tmpdir(), "tavrenly-"));
  const main = JSON.stringify(join(import.meta.dirname, "../server/main.ts"));
  const start = `require("child_process").spawn(process.execPath, [${main}], { stdio: ["pipe", "inherit", "inherit"] })`;
  const parent = spawn(process.execPath, ["-e", start], {
    stdio: ["ignore", "pipe", "inherit"],
    env: { ...process.env, PORT: "0", OMBRISK_DB: join(folder, "ombrisk.db"), OMBRISK_EXIT_WITH_PARENT: "1" },
  });
  for await (const text of parent.stdout) {
    if (String(text).includes("/unlock")) parent.kill("SIGKILL");
  }
  // The server writes to the same output, which ends with the last process that holds it.
  expect(parent.signalCode).toBe("SIGKILL");
});

test.skipIf(process.platform === "win32")(
  "the server looks for this computer's agents by itself, and again when asked",
  async () => {
    const desk = await startApp({ agents: true, device: { name: "Desk" } });
    const started = () => readFileSync(join(desk.folder, "stand-ins/started.jsonl"), "utf8");
    await expect.poll(started).toMatch(/"codex".*"app-server"/);
    expect(started()).not.toContain("OMBRISK_");
    expect(await desk.actions.checkDeviceAction()).toEqual({
      ok: true,
      message: "Checked Desk",
      refresh: true,
    });
  },
);
