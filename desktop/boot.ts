import { ORIGIN, PORT } from "./http.ts";
import { setLanguageCookie } from "./language.ts";
import { reloadNotes } from "./notes/windows.ts";
import { quit, startServer } from "./server-process.ts";
import type { Desktop } from "./state.ts";
import { desktopText } from "./texts.ts";

/** Starts the server and opens the planner. Settles once it is there or the user gave up. */
export async function boot(desktop: Desktop): Promise<void> {
  let isOpening = false;
  try {
    await startServer(desktop, (code) => {
      if (desktop.serverReady && !desktop.quitting) serverDied(desktop, code);
    });
    await setCookies(desktop);
    desktop.serverReady = true;
    reloadNotes(desktop);
    isOpening = true;
    await openPlanner(desktop);
  } catch (failure) {
    // A server that died under its first page has been told of already.
    const isTold = isOpening && !desktop.serverReady;
    if (isTold || desktop.quitting) return;
    desktop.serverReady = false;
    await startFailed(desktop, failure);
  }
}

/** The server lets in who brings the window key, and draws its pages in the language of the other cookie. */
async function setCookies(desktop: Desktop): Promise<void> {
  const { shell, windowKey } = desktop;
  await shell.session.defaultSession.cookies.set({
    url: ORIGIN,
    name: "tn_ui",
    value: windowKey,
    httpOnly: true,
    sameSite: "strict",
  });
  await setLanguageCookie(desktop);
}

async function openPlanner({ window }: Desktop): Promise<void> {
  if (!window) return;
  try {
    await window.loadURL(`${ORIGIN}/today`);
  } catch (failure) {
    // Something else was opened meanwhile.
    if ((failure as { code?: string }).code !== "ERR_ABORTED") throw failure;
  }
  // Back must not lead to the page that told of the start.
  if (!window.isDestroyed()) window.webContents.navigationHistory.clear();
}

async function startFailed(desktop: Desktop, failure: unknown): Promise<void> {
  const { files, language, shell } = desktop;
  const reason = failure instanceof Error ? failure.message : String(failure);
  const answer = await ask(desktop, {
    message: desktopText("Tavrenly could not start.", language),
    detail: desktopText("{0}\n\nIs something else using port {1}? Details are in {2}", language, [
      reason,
      PORT,
      files.log,
    ]),
    first: desktopText("Try again", language),
  });
  if (answer === "first") return boot(desktop);
  if (answer === "log") await shell.shell.openPath(files.log);
  quit(desktop);
}

async function serverDied(desktop: Desktop, code: number | null): Promise<void> {
  const { files, language, shell } = desktop;
  desktop.serverReady = false;
  const answer = await ask(desktop, {
    message: desktopText("Tavrenly's server stopped.", language),
    detail: desktopText("Exit code {0}. Details are in {1}", language, [code ?? "", files.log]),
    first: desktopText("Restart", language),
  });
  if (answer === "quit") return quit(desktop);
  if (answer === "log") await shell.shell.openPath(files.log);
  await boot(desktop);
}

async function ask(
  { shell, language }: Desktop,
  { first, ...texts }: { message: string; detail: string; first: string },
): Promise<"first" | "log" | "quit"> {
  const { response } = await shell.dialog.showMessageBox({
    type: "error",
    title: "Tavrenly",
    ...texts,
    buttons: [first, desktopText("Open log", language), desktopText("Quit", language)],
    defaultId: 0,
    noLink: true,
  });
  return (["first", "log", "quit"] as const)[response] ?? "first";
}
