import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { Client, StreamableHTTPClientTransport } from "@modelcontextprotocol/client";
import type { Browser, BrowserContext, Page } from "playwright-core";
import { pathWith } from "../platform/path.ts";
import { type DeviceConfig, newOwnerToken } from "../server/device/config.ts";
import { launchBrowser } from "../tools/browser.ts";
import type { actions } from "../ui/actions.ts";

type AppOptions = {
  /** The plan of a new data folder. */
  seed?: "sample" | "empty";
  /** This computer's configuration before the first start. */
  device?: Partial<DeviceConfig>;
  /** That of an app that has stopped, to start again on its data, or a new one with more in it. */
  folder?: string;
  /** Gives this computer the agents' command lines. A server looks through those it finds, which takes it seconds. */
  agents?: boolean;
  /** For the server process. */
  env?: Record<string, string>;
  /** Hides what the server says of a failure that the test brings about. */
  errors?: "ignore";
};

type WindowOptions = {
  theme?: "dark" | "light" | "system";
  language?: "en" | "pl";
  width?: number;
  height?: number;
};

export type App = Awaited<ReturnType<typeof startApp>>;

const servers = new Set<ChildProcess>();
const folders = new Set<string>();
const windows = new Set<BrowserContext>();
const pageErrors: string[] = [];
let agentsWanted = false;
let browser: Promise<Browser> | undefined;

/**
 * The built planner with a plan, a home folder and a port of its own, used without an account:
 *
 *     let app: App;
 *     beforeAll(async () => {
 *       app = await startApp({ seed: "empty" });
 *     });
 *
 *     test("…", async () => {
 *       const page = await app.open("/today");
 *
 * Pages close after each test and the planner stops after the last one, by themselves. What keeps a test green on a
 * machine that is ten times slower:
 *
 * - Start one planner for the file, and let each test add the tasks it is about, so that it also runs alone (`-t`).
 * - Wait for what the user would see (`waitFor`, `expect.poll`), also before reading what was sent or stored: a change
 *   shows before it is saved. `count()`, `textContent()` and the like tell only of this moment.
 * - Never wait for a time. To prove what happens meanwhile, hold the answer back in `page.route` until the test has
 *   looked; to have a page follow the plan at once, send it "tavrenly:poll-state"; to let hours pass, use `page.clock`.
 */
export async function startApp({
  seed = "sample",
  device,
  agents = false,
  env,
  errors,
  folder = newFolder(device),
}: AppOptions = {}) {
  agentsWanted ||= agents;
  const data = join(folder, "data");
  const home = join(folder, "home");
  const server = spawn(process.execPath, [join(import.meta.dirname, "../server/main.ts")], {
    cwd: folder,
    stdio: ["pipe", "pipe", errors ?? "inherit"],
    env: {
      ...process.env,
      PORT: "0",
      OMBRISK_DB: join(data, "ombrisk.db"),
      OMBRISK_SEED: seed,
      // It also ends when this process is killed.
      OMBRISK_EXIT_WITH_PARENT: "1",
      // Agents keep their configuration in the home folder: a test must not reach that of its developer.
      HOME: home,
      USERPROFILE: home,
      ...{ CLAUDE_CONFIG_DIR: "", CODEX_HOME: "", APPDATA: "", LOCALAPPDATA: "" },
      // Nobody's work is looked for in the temporary folder, where this one lies.
      TMPDIR: join(folder, "tmp"),
      PATH: agents ? pathWith("agents", "windows") : pathWith("windows"),
      TAVRENLY_STAND_INS: join(folder, "stand-ins"),
      ...env,
    },
  });
  servers.add(server);

  const site = await addressOf(server);
  // Only browsers find their way to the host that is printed for them.
  const url = `http://127.0.0.1:${new URL(site).port}`;
  const key = env?.OMBRISK_UI_SECRET ?? readFileSync(join(data, "ui-key"), "utf8");

  /** A request as the planner's own window sends it. */
  const request = (path: string, init: RequestInit = {}) => {
    const headers = new Headers(init.headers);
    headers.set("x-tavrenly-ui", key);
    headers.set("origin", url);
    return fetch(new URL(path, url), { redirect: "manual", ...init, headers });
  };

  return {
    /** Where programs reach it. */
    url,
    /** Where browsers open it. */
    site,
    key,
    folder,
    request,

    /** Opens a page in a browser of its own, unlocked. */
    async open(
      path: string,
      { theme = "dark", language = "en", width = 1280, height = 800 }: WindowOptions = {},
    ) {
      browser ??= launchBrowser();
      const cookie = { domain: new URL(site).hostname, path: "/", expires: -1, secure: false };
      const context = await (await browser).newContext({
        baseURL: site,
        viewport: { width, height },
        storageState: {
          cookies: [
            { ...cookie, name: "tn_ui", value: key, httpOnly: true, sameSite: "Strict" },
            { ...cookie, name: "tn_language", value: language, httpOnly: false, sameSite: "Lax" },
          ],
          // The planner is dark unless told otherwise, and storing it here costs a page of its own.
          origins:
            theme === "dark"
              ? []
              : [{ origin: site, localStorage: [{ name: "tavrenly-theme", value: theme }] }],
        },
        reducedMotion: "reduce",
      });
      windows.add(context);
      context.on("weberror", (error) => pageErrors.push(`${path}: ${error.error().stack}`));
      // A server that has just started serves its first page slowly where much else runs.
      context.setDefaultNavigationTimeout(100_000);
      const page = await context.newPage();
      // Whatever waits for a page that has crashed would go on until the test's time is up.
      page.on("crash", () => {
        pageErrors.push(`${path}: the page crashed`);
        context.close();
      });
      await page.goto(path);
      await answersInput(page);
      return page;
    },

    /** The planner's actions as its pages call them, to prepare what a test is about. */
    actions: new Proxy({} as typeof actions, {
      get:
        (_, name) =>
        async (...given: unknown[]) => {
          const response = await request(`/api/actions/${String(name)}`, {
            method: "POST",
            headers: { "content-type": "application/json" },
            body: JSON.stringify(given),
          });
          const answer = await response.json();
          if (!response.ok) throw new Error(answer.error);
          return answer;
        },
    }),

    /** Connects an agent: the owner's own, or with its token the agent of a session. */
    async connectAgent(
      token: string = JSON.parse(readFileSync(join(data, "device.json"), "utf8")).ownerToken,
    ) {
      const agent = new Client({ name: "test", version: "1.0.0" });
      const address = new URL("/api/mcp", url);
      await agent.connect(
        new StreamableHTTPClientTransport(address, { authProvider: { token: async () => token } }),
      );
      return agent;
    },

    stop: () => stop(server),
  };
}

/** Nothing stands in for the agents' command lines on Windows: there the tests of a file that wants them are left out. */
export const missesAgents = () => agentsWanted && process.platform === "win32";

/** Closes every page, and fails when a script failed in one. Open ones would follow the plan all the time. */
export async function closePages() {
  await Promise.all([...windows].map(closeWindow));
  windows.clear();
  const errors = pageErrors.splice(0);
  if (errors.length > 0) throw new Error(`Scripts failed in the opened pages:\n${errors.join("\n")}`);
}

/** Chromium forgets to close a page that gets its next document at that moment, and has to be told again. */
async function closeWindow(window: BrowserContext) {
  const again = setTimeout(() => window.pages().map((page) => page.close()), 2000);
  await window.close();
  clearTimeout(again);
}

/** Ends every server and the browser, and removes their folders. */
export async function stopApps() {
  try {
    await closePages();
  } finally {
    await Promise.all([...servers].map(stop));
    await (await browser)?.close();
    browser = undefined;
    for (const folder of folders) rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
  }
}

/** What `startApp` begins with when it is given no folder: for a test that first puts something there. */
export function newFolder(device: Partial<DeviceConfig> = {}): string {
  const folder = mkdtempSync(join(tmpdir(), "tavrenly-"));
  folders.add(folder);
  for (const name of ["data", "home", "stand-ins", "tmp"]) mkdirSync(join(folder, name));
  const config = { withoutAccount: true, importOffered: true, ownerToken: newOwnerToken(), ...device };
  writeFileSync(join(folder, "data/device.json"), JSON.stringify(config));
  return folder;
}

/** The address that the server prints once it answers. */
async function addressOf(server: ChildProcess): Promise<string> {
  const printed: string[] = [];
  for await (const line of createInterface(server.stdout!)) {
    printed.push(line);
    const address = /(?:open|listens on) (http:\/\/[^/\s]+)/.exec(line)?.[1];
    if (!address) continue;
    server.stdout!.resume();
    return address;
  }
  throw new Error(`The server stopped while starting.\n${printed.join("\n")}`);
}

async function stop(server: ChildProcess) {
  servers.delete(server);
  if (server.exitCode !== null || server.signalCode !== null) return;
  const exit = once(server, "exit");
  server.kill();
  await exit;
}

/**
 * Waits until the page has taken over from the server's markup: what is clicked from then on counts. A planner page
 * hears keys too by the time it has asked for the state.
 */
export async function answersInput(page: Page) {
  await page.waitForFunction(() => {
    if (!document.querySelector("script[src*='/_next/']")) return true;
    if (!Object.keys(document).some((key) => key.startsWith("__reactContainer"))) return false;
    const asked = performance.getEntriesByType("resource").some(({ name }) => name.endsWith("/api/state"));
    return asked || !document.querySelector(".frame");
  });
}

/** Goes to an address, and acts on its page before that has come to life. */
export async function beforeLoaded(page: Page, address: string, act: () => Promise<void>) {
  const loaded = Promise.withResolvers<void>();
  await page.route("**/*.js", (route) => loaded.promise.then(() => route.continue()));
  await page.goto(address, { waitUntil: "commit" });
  await act();
  loaded.resolve();
}

/** The page's calls of an action are done, but it goes before it hears so. */
export const withoutAnswer = (page: Page, action: string) =>
  page.evaluate((action) => {
    const { fetch } = window;
    window.fetch = async (address, options) => {
      const answer = await fetch(address, options);
      if (!String(address).endsWith(action)) return answer;
      return new Promise((_, fail) => window.addEventListener("beforeunload", fail));
    };
  }, action);

/** Whether a tab that its user has touched asks before it closes. Then it stays. */
export const asksToClose = (page: Page) =>
  new Promise<boolean>((answer) => {
    page.once("dialog", async (question) => {
      await question.dismiss();
      answer(question.type() === "beforeunload");
    });
    page.once("close", () => answer(false));
    page.close({ runBeforeUnload: true });
  });
