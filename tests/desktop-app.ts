import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { Client, StreamableHTTPClientTransport } from "@modelcontextprotocol/client";
import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, expect } from "vitest";
import type { Press, Seen } from "../desktop/here/control.ts";
import { APP } from "../tools/app.ts";

type DesktopOptions = {
  /** That of an app that has ended: starts again on its profile. */
  folder?: string;
  /** For the command line. */
  args?: string[];
  /** What runs in place of the built app: a program and what it is given. */
  program?: string[];
  env?: Record<string, string>;
};

export type DesktopApp = Awaited<ReturnType<typeof startDesktop>>;

export const SHELL = join(import.meta.dirname, "../desktop/here/electron");

const running = new Set<ChildProcess>();

beforeAll(takePort);
afterAll(stopDesktops);

/**
 * The built desktop app on the stand-in for the shell's program, with a profile of its own:
 *
 *     const desktop = await startDesktop();
 *     const page = await desktop.planner();
 *     await desktop.press({ do: "close", window: 1 });
 *     await expect.poll(desktop.see).toMatchObject({ notifications: [{ title: "Tavrenly is still running" }] });
 *
 * It ends with the next start, or after the last test of the file. Its server always has the same port, which is
 * another one for each file: see `serverAddress`.
 */
export async function startDesktop({
  folder = newProfile(),
  args = [],
  program: command = [SHELL, APP],
  env,
}: DesktopOptions = {}) {
  await endRunning();
  const program = run(folder, [...command, ...args], { env });
  running.add(program);
  const ended = once(program, "exit").then(([code]) => code as number | null);

  let control = "";
  const started = Promise.withResolvers<void>();
  const printed: string[] = [];
  createInterface(program.stdout!)
    .on("line", (line) => {
      printed.push(line);
      const found = /http:\S+/.exec(line);
      if (!found) return;
      // An app that starts itself again has another one.
      control = found[0];
      started.resolve();
    })
    .on("close", () =>
      started.reject(new Error(`The desktop stopped while starting.\n${printed.join("\n")}`)),
    );
  await started.promise;

  let browser: Browser | undefined;
  const see = async (): Promise<Seen> => (await fetch(control)).json();
  const press = async (press: Press): Promise<void> => {
    const answer = await fetch(control, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify(press),
    });
    if (!answer.ok) throw new Error(await answer.text());
  };

  return {
    folder,
    /** The app's own process. */
    pid: program.pid!,
    /** Its exit code, once it has ended. */
    ended,
    see,

    /** Does what a person can do. */
    press,

    /** The page of the main window, once it shows the planner. It is used without an account. */
    async planner(): Promise<Page> {
      const told = async () => {
        const { dialogs, windows } = await see();
        const [dialog] = dialogs as { id: number; detail?: string }[];
        // The user of a machine this slow would do the same.
        const isSlow = dialog?.detail?.includes("within 30 seconds");
        if (dialog && isSlow) await press({ do: "answer", id: dialog.id, button: "Try again" });
        return (isSlow ? null : dialog) ?? windows[0]?.url;
      };
      await expect.poll(told, { timeout: 100_000 }).toMatch(/^http:/);
      browser ??= await chromium.connectOverCDP((await see()).browser!, { noDefaults: true });
      const page = browser.contexts()[0]!.pages()[0]!;
      if (new URL(page.url()).pathname === "/login") {
        await page.getByRole("button", { name: "Continue without an account" }).click();
      }
      await page.waitForURL("**/today");
      return page;
    },

    async quit(): Promise<void> {
      program.kill();
      await ended;
      running.delete(program);
    },
  };
}

/** Does what a press in the planner would do. */
export const actionsOf =
  (page: Page) =>
  (name: string, ...given: unknown[]) =>
    page.evaluate(
      async ([name, body]) => {
        const headers = { "content-type": "application/json" };
        return (await fetch(`/api/actions/${name}`, { method: "POST", headers, body })).json();
      },
      [name, JSON.stringify(given)] as const,
    );

/** An agent that works with the plan of the page. */
export async function agentOf(page: Page): Promise<Client> {
  const settings = await page.evaluate(async () => (await fetch("/settings/mcp")).text());
  const agent = new Client({ name: "test", version: "1.0.0" });
  const authProvider = { token: async () => /tn_[\w-]{43}/.exec(settings)![0] };
  await agent.connect(
    new StreamableHTTPClientTransport(new URL("/api/mcp", serverAddress()), { authProvider }),
  );
  return agent;
}

/** Starts it beside the one that runs on the same profile, such as with `--quit`, and gives its exit code. */
export async function startAgain(
  { folder, program = [SHELL, APP], errors }: { folder: string; program?: string[]; errors?: "ignore" },
  ...args: string[]
): Promise<number | null> {
  const [code] = await once(run(folder, [...program, ...args], { errors }), "exit");
  return code;
}

function run(
  folder: string,
  [program, ...args]: string[],
  { env, errors = "inherit" }: { env?: Record<string, string>; errors?: "inherit" | "ignore" },
): ChildProcess {
  return spawn(program!, args, {
    cwd: folder,
    stdio: ["ignore", "pipe", errors],
    env: {
      ...process.env,
      ...{
        HOME: folder,
        USERPROFILE: folder,
        APPDATA: join(folder, "Roaming"),
        LOCALAPPDATA: join(folder, "Local"),
      },
      ...{ CLAUDE_CONFIG_DIR: "", CODEX_HOME: "", TMPDIR: join(folder, "tmp") },
      TAVRENLY_STAND_IN_PORT: String(port),
      ...env,
    },
  });
}

function newProfile(): string {
  const folder = mkdtempSync(join(tmpdir(), "desktop-"));
  for (const name of ["Roaming", "Local", "Desktop", "tmp"]) mkdirSync(join(folder, name));
  return folder;
}

/** The system gives none of these to a program that takes any port. */
const FIRST_PORT = 4320;
let port = 0;
let claim: ReturnType<typeof createServer> | undefined;

/** For all but the app and its pages, which know it as port 4319. */
export const serverAddress = () => `http://127.0.0.1:${port}`;

/** The app's server comes and goes. Whoever listens on the port before has it all the time. */
async function takePort(): Promise<void> {
  for (let claimed = FIRST_PORT; !claim; claimed += 2) {
    const server = createServer().listen(claimed, "127.0.0.1");
    const isMine = await once(server, "listening").then(
      () => true,
      () => false,
    );
    if (isMine) claim = server.unref();
    port = claimed + 1;
  }
}

async function endRunning(): Promise<void> {
  const ended = [...running].map((program) => program.exitCode !== null || once(program, "exit"));
  for (const program of running) program.kill();
  await Promise.all(ended);
  running.clear();
}

async function stopDesktops(): Promise<void> {
  await endRunning();
  claim?.close();
}
