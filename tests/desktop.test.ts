import {
  cpSync,
  existsSync,
  globSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { pathWith } from "../platform/path.ts";
import { Connection } from "../server/store/local/sqlite.ts";
import { APP } from "../tools/app.ts";
import { putTogether } from "../tools/package.ts";
import {
  actionsOf,
  agentOf,
  type DesktopApp,
  SHELL,
  serverAddress,
  startAgain,
  startDesktop,
} from "./desktop-app.ts";

const windowOf = async ({ see }: DesktopApp) => (await see()).windows[0]!;
const titlesOf = async ({ see }: DesktopApp) => (await see()).notifications.map(({ title }) => title);

test("closed, the planner stays in the tray, and it starts as it was left", async () => {
  const desktop = await startDesktop();
  const { press } = desktop;
  const page = await desktop.planner();
  await press({ do: "maximize", window: 1 });
  await press({ do: "close", window: 1 });
  await expect.poll(() => titlesOf(desktop)).toEqual(["Tavrenly is still running"]);
  await press({ do: "let time out", id: (await desktop.see()).notifications[0]!.id });
  expect(await windowOf(desktop)).toMatchObject({ visible: false });
  await press({ do: "click tray" });
  expect(await windowOf(desktop)).toMatchObject({ visible: true, maximized: true });

  await page.evaluate(() => {
    tavrenlyDesktop!.setLanguage!("pl");
    tavrenlyDesktop!.setTheme!("light", "system");
  });
  await expect.poll(async () => (await desktop.see()).tray!.menu[0]!.label).toBe("Otwórz Tavrenly");
  await expect.poll(() => windowOf(desktop)).toMatchObject({ backgroundColor: "#f5f5f6" });
  expect((await desktop.see()).spelling).toEqual(["pl"]);
  await press({ do: "choose", menu: "tray", item: "Uruchamiaj razem z Windows" });
  expect((await desktop.see()).tray!.menu[1]).toMatchObject({ checked: true });
  expect((await desktop.see()).loginItems).toEqual({
    "Ombrisk.Sources": { path: SHELL, args: [`"${APP}"`, "--hidden"] },
  });

  await page.keyboard.press("c");
  await page.keyboard.type("Half a ta");
  await press({ do: "close", window: 1 });
  expect(await startAgain(desktop)).toBe(0);
  expect(await windowOf(desktop)).toMatchObject({ visible: true });
  expect(await startAgain(desktop, "--quit")).toBe(0);
  expect(await desktop.ended).toBe(0);

  const next = await startDesktop({ folder: desktop.folder, args: ["--hidden"] });
  const { theme, menu } = await next.see();
  expect([theme, menu[1]!.label]).toEqual(["light", "Edycja"]);
  const hidden = await next.planner();
  expect(await hidden.evaluate(() => document.documentElement.lang)).toBe("pl");
  expect(await windowOf(next)).toMatchObject({
    visible: false,
    backgroundColor: "#f5f5f6",
    canGoBack: false,
  });
  await next.press({ do: "choose", menu: "tray", item: "Otwórz Tavrenly" });
  expect(await windowOf(next)).toMatchObject({ visible: true, maximized: true });
  expect(await hidden.getByRole("dialog").getByRole("textbox").first().inputValue()).toBe("Half a ta");
  // What the last run has said still waits in the notification centre, and this one says it no more.
  const [earlier, ...others] = (await next.see()).notifications;
  expect(others).toEqual([]);
  await next.press({ do: "click notification", id: earlier!.id });
  await hidden.waitForURL("**/sessions");
  await next.quit();
});

test("the planner comes back from a display that is gone, from a crash, and when it is opened as it quits", async () => {
  const display = (id: number, x: number) => {
    const bounds = { x, y: 0, width: 1920, height: 1040 };
    return { id, label: `Screen ${id}`, bounds, workArea: bounds, scaleFactor: 1 };
  };
  const [main, second] = [display(1, 0), display(2, 1920)];
  const desktop = await startDesktop({ args: ["--hidden"] });
  const { press } = desktop;
  const page = await desktop.planner();
  await press({ do: "click tray" });
  const size = { width: 1440, height: 900 };
  for (const maximized of [false, true]) {
    await press({ do: "set", settings: { displays: [main, second] } });
    await press({ do: "drag", window: 1, to: { x: 2300, y: 100 } });
    if (maximized) await press({ do: "maximize", window: 1 });
    await press({ do: "close", window: 1 });
    await press({ do: "set", settings: { displays: [main] } });
    await press({ do: "click tray" });
    const bounds = maximized ? main.workArea : { x: 480, y: 100, ...size };
    expect(await windowOf(desktop)).toMatchObject({ visible: true, maximized, bounds });
  }
  await press({ do: "restore", window: 1 });
  expect(await windowOf(desktop)).toMatchObject({ bounds: { x: 480, y: 100, ...size } });

  await page.goto("http://127.0.0.1:4319/inbox");
  await press({ do: "crash", window: 1 });
  await expect
    .poll(() => windowOf(desktop))
    .toMatchObject({ crashed: false, url: expect.stringMatching(/inbox$/) });

  await press({ do: "press", keys: "Ctrl+Q" });
  for (const _ of [1, 2]) await press({ do: "start again", argv: [] });
  await expect
    .poll(() => windowOf(desktop), { timeout: 30_000 })
    .toMatchObject({ visible: true, url: expect.stringMatching(/today$/) });
  await desktop.quit();
});

test("nothing is lost when the user signs out of Windows, nor when they call that off", async () => {
  const desktop = await startDesktop();
  const page = await desktop.planner();
  await desktop.press({ do: "drag", window: 1, to: { x: 111, width: 1200 } });
  await page.keyboard.press("c");
  await page.keyboard.type("Half a ta");
  await desktop.press({ do: "sign out", isCalledOff: true });
  await page.keyboard.type("sk");
  await desktop.press({ do: "sign out" });
  expect(await desktop.ended).toBe(0);

  // Nobody tells the app of this start when its window can be shown.
  const env = { TAVRENLY_STAND_IN_SETTINGS: JSON.stringify({ tellsReady: false }) };
  const next = await startDesktop({ folder: desktop.folder, env });
  const planner = await next.planner();
  expect(await planner.getByRole("dialog").getByRole("textbox").first().inputValue()).toBe("Half a task");
  await expect.poll(() => windowOf(next)).toMatchObject({ visible: true, bounds: { x: 111, width: 1200 } });
});

test("the window shows the planner alone, and only its page is heard", async () => {
  const desktop = await startDesktop();
  const page = await desktop.planner();
  const opened = async () => (await desktop.see()).opened;
  await page.evaluate(() => {
    open("https://example.com/a");
    open("file:///etc/passwd");
    open("/inbox");
  });
  await page.waitForURL("**/inbox");
  await page.evaluate(() => {
    location.href = "http://127.0.0.1:43190/";
  });
  await expect.poll(opened).toEqual(["https://example.com/a", "http://127.0.0.1:43190/"]);
  expect(new URL(page.url()).pathname).toBe("/inbox");

  const pick = async (near: string | null, begins: string, folder: string | null) => {
    const picked = page.evaluate((near) => tavrenlyDesktop!.pickFolder!(near), near);
    const dialog = { title: "Choose a folder", buttonLabel: "Use this folder", defaultPath: begins };
    await expect.poll(async () => (await desktop.see()).dialogs).toMatchObject([dialog]);
    await desktop.press({ do: "pick", id: (await desktop.see()).dialogs[0]!.id, folder });
    expect(await picked).toBe(folder);
  };
  await pick(desktop.folder, desktop.folder, join(desktop.folder, "code", "web"));
  mkdirSync(join(desktop.folder, "code"));
  // Where nobody says where to begin, the next one lies beside the last.
  await pick(null, join(desktop.folder, "code"), null);

  await expect
    .poll(() =>
      page.evaluate(() => navigator.permissions.query({ name: "geolocation" }).then(({ state }) => state)),
    )
    .toBe("denied");

  await actionsOf(page)("createTaskAction", { title: "Task" });
  await page.goto("http://127.0.0.1:4319/inbox?task=INB-1");
  await page.getByRole("textbox", { name: "Description" }).fill("Typed until the app quits");
  await desktop.press({ do: "press", keys: "Ctrl+Q" });
  expect(await desktop.ended).toBe(0);
  const plan = new Connection(join(desktop.folder, "Roaming/Ombrisk/data/ombrisk.db"));
  expect(plan.one("SELECT description FROM tasks")).toEqual({ description: "Typed until the app quits" });
});

test("what waits for the user is told once and counted in the tray", async () => {
  const standIns = mkdtempSync(join(tmpdir(), "agents-"));
  const does = (...steps: object[]) => writeFileSync(join(standIns, "scenario.json"), JSON.stringify(steps));
  const env = { PATH: pathWith("agents", "windows"), TAVRENLY_STAND_INS: standIns };
  const desktop = await startDesktop({ env });
  const page = await desktop.planner();
  const act = actionsOf(page);
  for (const title of ["One", "Two", "Three", "Four"]) await act("createTaskAction", { title });

  const agent = await agentOf(page);
  await agent.callTool({ name: "start_session", arguments: { task: "INB-4", agent: "codex" } });
  // From the first look at this plan on, a session that finishes is news.
  await expect
    .poll(async () => (await desktop.see()).notifications)
    .toMatchObject([
      { title: "Start INB-4 with Codex · Terminal?", body: expect.stringMatching(/^Four\nAsked by/) },
    ]);

  does({ call: "finish_task", with: { summary: "All green", questions: ["Ship it?"] } });
  for (const task of [1, 2]) expect(await act("startSessionAction", task, null)).toMatchObject({ ok: true });
  const finished = () =>
    page.evaluate(async () => (await (await fetch("/api/state")).json()).waiting.length as number);
  await expect.poll(finished).toBe(2);
  does({ call: "ask_user", with: { question: "Blue or red?" } });
  await act("startSessionAction", 3, null);
  await expect.poll(async () => (await desktop.see()).tray!.toolTip).toBe("Tavrenly · 4 waiting for you");
  const told = (await desktop.see()).notifications.sort((a, b) => (a.title < b.title ? -1 : 1));
  expect(told).toMatchObject([
    { title: "INB-1 is finished · 1 question for you" },
    { title: "INB-2 is finished · 1 question for you" },
    { title: "INB-3 has a question for you", body: "Three\nBlue or red?" },
    { title: "Start INB-4 with Codex · Terminal?" },
  ]);
  await desktop.press({ do: "close", window: 1 });
  // By then it has moved to the notification centre.
  await desktop.press({ do: "let time out", id: told[2]!.id });
  await desktop.press({ do: "click notification", id: told[2]!.id });
  await page.waitForURL("**/sessions?s=*");
  expect(await windowOf(desktop)).toMatchObject({ visible: true });
});

test("a question stands in one box of the app, and its answer counts", async () => {
  const desktop = await startDesktop();
  const page = await desktop.planner();
  await actionsOf(page)("createTaskAction", { title: "Task", repeat: "week" });
  await page.goto("http://127.0.0.1:4319/inbox?task=INB-1");
  const message = "Delete INB-1? It repeats, and once deleted it won't come back.";
  const erase = page.getByRole("button", { name: "Delete task" });
  const dialogs = async () => (await desktop.see()).dialogs;
  const answer = async (button: string) => {
    await expect.poll(dialogs).toMatchObject([{ message, buttons: ["OK", "Cancel"] }]);
    await desktop.press({ do: "answer", id: (await dialogs())[0]!.id, button });
  };
  await erase.dblclick();
  await answer("Cancel");
  expect(await dialogs()).toEqual([]);
  await erase.click();
  await answer("OK");
  await erase.waitFor({ state: "detached" });
  const count = () =>
    page.evaluate(async () => (await (await fetch("/api/tasks/1/work")).json()).task as object | null);
  await expect.poll(count).toBeNull();
});

/** The app as users get it, with the stand-in for its program. */
function putTogetherHere(): string {
  const folder = join(APP, "../tested ąę");
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  putTogether(join(import.meta.dirname, "../desktop/here"), folder);
  return join(folder, "Tavrenly");
}

test("the app puts itself into the Start Menu and on the desktop, and takes itself out", async () => {
  const folder = mkdtempSync(join(tmpdir(), "shortcuts-"));
  const roaming = join(folder, "Roaming/Microsoft");
  const places = [join(roaming, "Windows/Start Menu/Programs"), join(folder, "Desktop")];
  const pins = join(roaming, "Internet Explorer/Quick Launch/User Pinned/TaskBar");
  for (const place of [...places, pins, join(folder, "tmp")]) mkdirSync(place, { recursive: true });
  const write = (path: string, shortcut: object) => writeFileSync(path, JSON.stringify(shortcut));
  const read = (path: string) => JSON.parse(readFileSync(path, "utf8"));
  const other = { target: join(folder, "other.exe"), args: "--old" };
  const names = () => places.map((place) => readdirSync(place).sort());

  const program = putTogetherHere();
  const install = { folder, program: [program] };
  const own = { target: program, args: "--pinned" };
  write(join(pins, "Tavrenly.LNK"), own);
  write(join(pins, "Other.lnk"), other);
  write(join(places[0]!, "Ombrisk.lnk"), own);
  write(join(places[1]!, "Ombrisk.lnk"), other);
  for (const _ of [1, 2]) expect(await startAgain(install, "--install")).toBe(0);
  expect(names()).toEqual([["Tavrenly.lnk"], ["Ombrisk.lnk", "Tavrenly.lnk"]]);
  const { icon, appUserModelId, target } = read(join(places[0]!, "Tavrenly.lnk"));
  expect([target, appUserModelId, existsSync(icon)]).toEqual([program, "Ombrisk.Desktop", true]);
  expect(read(join(pins, "Tavrenly.LNK"))).toEqual({ ...own, icon, iconIndex: 0, appUserModelId });
  expect(read(join(pins, "Other.lnk"))).toEqual(other);

  // The shell looks for this entry before it shows the first notification, and takes no other.
  const desktop = await startDesktop(install);
  await desktop.press({ do: "close", window: 1 });
  await expect.poll(() => titlesOf(desktop)).toHaveLength(1);
  await desktop.press({ do: "choose", menu: "tray", item: "Start with Windows" });
  expect((await desktop.see()).loginItems).toEqual({ Ombrisk: { path: program, args: ["--hidden"] } });
  await desktop.quit();
  expect([names()[0], read(join(places[0]!, "Tavrenly.lnk")).icon]).toEqual([["Tavrenly.lnk"], icon]);

  expect(await startAgain(install, "--uninstall")).toBe(0);
  expect(names()).toEqual([[], ["Ombrisk.lnk"]]);
  rmSync(places[1]!, { recursive: true });
  expect(await startAgain({ ...install, errors: "ignore" }, "--install")).toBe(1);
});

test("what users get runs wherever they put it, with all it needs", async () => {
  const app = join(mkdtempSync(join(tmpdir(), "app-")), "Tavrenly ąę app");
  cpSync(APP, app, { recursive: true, verbatimSymlinks: true });
  const files = globSync("**/*", { cwd: app });
  expect(files.filter((path) => /\.test\.|\.testing\./.test(path))).toEqual([]);
  expect(files.filter((path) => lstatSync(join(app, path)).isSymbolicLink())).toEqual([]);

  const desktop = await startDesktop({ program: [SHELL, app] });
  const page = await desktop.planner();
  await page.getByRole("heading", { name: "Today" }).waitFor();

  // Put together with the shell's program it is the same app: the running one listens to it.
  const packed = { folder: desktop.folder, program: [putTogetherHere()] };
  expect(await startAgain(packed, "--quit")).toBe(0);
  expect(await desktop.ended).toBe(0);
});

/** Sleeps until it is woken, and does what files in its folder say. As on Windows, no signal lets it close its plan. */
const SERVER = `
  const { createHmac } = require("node:crypto");
  const { existsSync } = require("node:fs");
  if (existsSync("broken")) process.exit(1);
  process.stdin.resume().on("end", () => setTimeout(() => {
    console.log("closed the plan");
    process.exit();
  }, 300));
  require("node:http").createServer(({ url, headers }, response) => {
    if (!existsSync("awake")) return;
    const { pathname, searchParams } = new URL(url, "http://localhost");
    const key = process.env.OMBRISK_UI_SECRET;
    if (pathname === "/die") process.exit(3);
    console.log(pathname, headers["x-tavrenly-ui"] === key ? "with the key" : "");
    const proof = createHmac("sha256", key).update(searchParams.get("proof") ?? "").digest("hex");
    response.end(pathname === "/today" ? String(process.pid) : JSON.stringify({ proof }));
  }).listen(process.env.PORT, process.env.HOSTNAME);
`;

test("a server that is slow, breaks or dies is told of, and the planner comes back", async () => {
  const app = mkdtempSync(join(tmpdir(), "app-"));
  const server = join(app, "server");
  cpSync(APP, app, {
    recursive: true,
    filter: (path) => !/node_modules|\.next|package\.json$/.test(path) || path === join(APP, "package.json"),
  });
  writeFileSync(join(server, "main.js"), SERVER);

  const desktop = await startDesktop({ program: [SHELL, app] });
  const logFile = join(desktop.folder, "Roaming/Ombrisk/logs/server.log");
  const log = () => readFileSync(logFile, "utf8");
  const starts = () => log().match(/starting Tavrenly/g)?.length;
  const dialogs = async () => (await desktop.see()).dialogs;
  const answer = async (button: string) =>
    desktop.press({ do: "answer", id: (await dialogs())[0]!.id, button });
  const planner = async () => {
    await expect.poll(async () => (await windowOf(desktop)).url).toMatch(/^http:/);
  };

  await expect.poll(() => existsSync(logFile) && starts()).toBe(1);
  await desktop.press({ do: "let pass", seconds: 30 });
  await expect.poll(dialogs).toMatchObject([
    {
      message: "Tavrenly could not start.",
      detail: expect.stringContaining("The server did not answer within 30 seconds."),
    },
  ]);
  writeFileSync(join(server, "awake"), "");
  await answer("Try again");
  await planner();
  expect(starts()).toBe(1);
  expect(log()).not.toContain("/api/health with the key");
  await expect.poll(log).toContain("/api/state with the key");

  await fetch(`${serverAddress()}/die`).catch(() => {});
  await expect.poll(dialogs).toMatchObject([
    {
      message: "Tavrenly's server stopped.",
      detail: expect.stringContaining("Exit code 3."),
    },
  ]);
  writeFileSync(join(server, "broken"), "");
  await answer("Restart");
  await expect.poll(dialogs).toMatchObject([
    {
      detail: expect.stringContaining("The server stopped while starting."),
    },
  ]);
  rmSync(join(server, "broken"));
  await answer("Try again");
  await expect.poll(starts).toBe(3);
  await expect.poll(dialogs).toEqual([]);
  await planner();
  expect(await startAgain({ folder: desktop.folder, program: [SHELL, app] }, "--quit")).toBe(0);
  expect(log()).toContain("closed the plan");
});
