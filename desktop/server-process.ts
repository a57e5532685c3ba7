import { spawn } from "node:child_process";
import { closeSync, mkdirSync, openSync, statSync, writeSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { removeLeftovers } from "../server/device/protected-files.ts";
import { dataKey } from "./data-key.ts";
import { getJson, isOurServer, ORIGIN, PORT, somebodyAnswers } from "./http.ts";
import type { Desktop } from "./state.ts";
import { desktopText } from "./texts.ts";

const LONGEST_LOG = 5_000_000;

/** Settles once the server of this run has proved itself. `onExit` hears of its end, whenever that is. */
export async function startServer(desktop: Desktop, onExit: (code: number | null) => void): Promise<void> {
  // One that was too slow at the last try may still get there. A second one would share its database.
  if (!desktop.server) {
    await untilPortIsFree(desktop);
    if (!desktop.quitting) launch(desktop, onExit);
  }
  const end = performance.now() + 30_000;
  while (desktop.server && performance.now() < end) {
    if (await isOurServer(desktop.windowKey)) return;
    await pause(100);
  }
  const t = (text: string) => desktopText(text, desktop.language);
  throw new Error(
    desktop.server
      ? t("The server did not answer within 30 seconds.")
      : t("The server stopped while starting."),
  );
}

/** A server that an earlier run left behind ends by itself. */
async function untilPortIsFree({ language }: Desktop): Promise<void> {
  for (let attempt = 0; attempt < 100; attempt++) {
    if (!(await somebodyAnswers())) return;
    await pause(100);
  }
  if (await somebodyAnswers()) {
    throw new Error(desktopText("Another program answers on port {0}.", language, [PORT]));
  }
}

function launch(desktop: Desktop, onExit: (code: number | null) => void): void {
  const { shell, files, platform, windowKey } = desktop;
  mkdirSync(files.data, { recursive: true });
  const log = openLog(files.log);
  try {
    writeSync(log, `\n--- ${new Date().toISOString()} starting Tavrenly ${shell.app.getVersion()}\n`);
    const key = dataKey(shell.safeStorage, files.data);
    if (!key)
      writeSync(
        log,
        /* not translated */ "The OS keychain isn't available: secrets on disk are not encrypted.\n",
      );
    const folder = join(files.scripts, "server");
    const program = ["--expose-gc", join(folder, "main.js")];
    const server = spawn(nodeExecutable(process.execPath, platform), program, {
      cwd: folder,
      env: {
        ...process.env,
        PORT: String(PORT),
        HOSTNAME: "127.0.0.1",
        OMBRISK_DB: join(files.data, "ombrisk.db"),
        OMBRISK_SEED: "empty",
        OMBRISK_EXIT_WITH_PARENT: "1",
        OMBRISK_UI_SECRET: windowKey,
        OMBRISK_DATA_KEY: key ?? undefined,
        ELECTRON_RUN_AS_NODE: "1",
        NODE_ENV: "production",
        NEXT_TELEMETRY_DISABLED: "1",
      },
      // The server ends when its input does: however this process goes, no server stays behind.
      stdio: ["pipe", log, log],
      windowsHide: true,
    });
    desktop.server = server;
    const forget = (code: number | null) => {
      if (desktop.server === server) desktop.server = null;
      onExit(code);
    };
    server.once("exit", forget);
    server.once("error", (failure) => {
      console.error("[Tavrenly] The server couldn't be started", failure);
      forget(null);
    });
  } finally {
    closeSync(log);
  }
}

function openLog(file: string): number {
  mkdirSync(dirname(file), { recursive: true });
  const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
  if (size > LONGEST_LOG) removeLeftovers([file]);
  return openSync(file, "a");
}

/**
 * Has the server end by itself, so that it closes the plan's file. On Windows a signal ends it before it can, and so does
 * the end of this process.
 */
export async function stopServer({ server }: Desktop): Promise<void> {
  if (!server) return;
  const ended = new Promise((done) => server.once("exit", done));
  server.stdin!.destroy();
  await Promise.race([ended, pause(5000)]);
  server.kill("SIGKILL");
}

/** Ends the app, once the server has what its user was still typing. */
export async function quit(desktop: Desktop): Promise<void> {
  // Whoever asks again doesn't want to wait.
  if (!desktop.quitting) {
    desktop.quitting = true;
    await leavePlanner(desktop);
  }
  await stopServer(desktop);
  desktop.shell.app.quit();
}

/** A page sends what it hasn't saved when another one of the same server takes its place. */
async function leavePlanner(desktop: Desktop): Promise<void> {
  const { window, serverReady } = desktop;
  if (!window || !serverReady) return;
  window.hide();
  const left = window.loadURL(`${ORIGIN}/api/health`).catch(() => {});
  await Promise.race([left, pause(1000)]);
  // The answer to this takes longer than saving a text.
  await getJson(desktop, "/api/state");
}

/** On macOS the server would show as another app in the Dock, were it not run by the app's helper. */
function nodeExecutable(executable: string, platform: NodeJS.Platform): string {
  if (platform !== "darwin") return executable;
  const helper = `${basename(executable)} Helper`;
  return join(dirname(executable), "..", "Frameworks", `${helper}.app`, "Contents", "MacOS", helper);
}
