import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import type { Bounds, MenuItem } from "../shell.ts";
import { app, readLoginItems } from "./app.ts";
import { browser } from "./browser.ts";
import { cutBrowserOff } from "./disk.ts";
import { spellingLanguages } from "./session.ts";
import { heldNotification, type Menu, moveToCentre, Notification, shown, takeAway } from "./surfaces.ts";
import { changes, colorScheme, opened, passTime, screen, settings } from "./system.ts";
import { BrowserWindow, windows } from "./windows.ts";

/** What a person can do: `curl -d '{"do":"choose","menu":"tray","item":"Open Tavrenly"}' -H content-type:application/json`. */
export type Press =
  | { do: "click tray" }
  /** By the labels that lead there, such as "View > Reload". */
  | { do: "choose"; menu: "tray" | "app"; item: string }
  /** A shortcut of the application menu. */
  | { do: "press"; keys: string }
  /** One that times out waits in the notification centre. */
  | { do: "click notification" | "close notification" | "let time out"; id: number }
  /** Null cancels. */
  | { do: "answer"; id: number; button: string }
  | { do: "pick"; id: number; folder: string | null }
  | { do: "close" | "minimize" | "restore" | "maximize" | "focus"; window: number }
  | { do: "drag"; window: number; to: Partial<Bounds> }
  | { do: "crash"; window: number }
  /** A button of the mouse. */
  | { do: "back" | "forward"; window: number }
  | { do: "set"; settings: Partial<typeof settings> }
  | { do: "start again"; argv: string[] }
  /** The app takes so much time for over at once. Its timers keep theirs. */
  | { do: "let pass"; seconds: number }
  | { do: "restart Explorer" }
  /** The user may still call it off, when another program asks. */
  | { do: "sign out"; isCalledOff?: true };

export type Seen = Awaited<ReturnType<typeof look>>;

/** GET shows all there is, GET /ID the picture of a window, and POST does what a person can do. Gives its port. */
export async function openControlPort(): Promise<number> {
  let port = 0;
  const server = createServer(async (request, response) => {
    try {
      // A page of another site can have its own name lead here, and would read all there is.
      if (request.headers.host !== `127.0.0.1:${port}`) throw new Error("Ask 127.0.0.1 by its number.");
      const picture = /^\/(\d+)$/.exec(request.url ?? "");
      if (request.method === "POST") {
        // No page of another site can send this.
        if (!request.headers["content-type"]?.includes("json"))
          throw new Error("Send it as application/json.");
        await press((await json(request)) as Press);
        response.end("{}");
      } else if (picture) {
        response.setHeader("content-type", "image/png").end(await photograph(findWindow(Number(picture[1]))));
      } else {
        response.setHeader("content-type", "application/json").end(JSON.stringify(await look(), null, 2));
      }
    } catch (error) {
      response.writeHead(400).end(String(error));
    }
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  ({ port } = server.address() as AddressInfo);
  return port;
}

async function look() {
  const pages = windows.size > 0 ? await browser() : null;
  return {
    pid: process.pid,
    /** Here a test reaches the pages as a browser's. */
    browser: pages?.address ?? null,
    windows: await Promise.all(
      [...windows].map(async (window) => ({
        id: window.id,
        page: (await window.webContents.page).targetId,
        url: window.webContents.getURL().replace(/^data:.*/s, "data:"),
        bounds: window.place,
        visible: window.isVisible(),
        minimized: window.isMinimized(),
        maximized: window.isMaximized(),
        opacity: window.getOpacity(),
        alwaysOnTop: window.alwaysOnTop,
        inTaskbar: window.inTaskbar,
        zoom: window.webContents.getZoomFactor(),
        canGoBack: window.webContents.navigationHistory.canGoBack(),
        crashed: window.webContents.isCrashed(),
        ...window.look,
      })),
    ),
    tray: shown.tray && { toolTip: shown.tray.toolTip, menu: labels(shown.tray.menu) },
    menu: labels(shown.menu),
    notifications: [...shown.notifications].map(([id, { options }]) => ({ id, ...options })),
    dialogs: [...shown.dialogs].map(([id, { options }]) => ({ id, ...options })),
    cookies: pages ? (await pages.browser.send("Storage.getCookies")).cookies : [],
    theme: colorScheme(),
    spelling: spellingLanguages(),
    loginItems: readLoginItems(),
    /** Addresses and files that were handed to the system. */
    opened,
    settings,
  };
}

type Label = { label: string; checked?: boolean; keys?: string; items?: Label[] };

function labels(menu: Menu | null): Label[] {
  const of = (items: MenuItem[]): Label[] =>
    items
      .filter(({ type, visible }) => type !== "separator" && visible !== false)
      .map(({ label = "", checked, accelerator, submenu }) => ({
        label,
        checked,
        keys: accelerator,
        items: submenu && of(submenu),
      }));
  return of(menu?.items ?? []);
}

async function photograph({ webContents }: BrowserWindow): Promise<Buffer> {
  const { session } = await webContents.page;
  const { data } = await session.send("Page.captureScreenshot");
  return Buffer.from(data, "base64");
}

async function press(press: Press): Promise<void> {
  await Promise.all([...windows].map(({ webContents }) => webContents.knowHistory()));
  if ("window" in press) {
    await pressWindow(findWindow(press.window), press);
    return;
  }
  switch (press.do) {
    case "click tray":
      shown.tray?.emit("click");
      break;
    case "choose": {
      const menu = press.menu === "tray" ? shown.tray?.menu : shown.menu;
      const item = press.item
        .split(" > ")
        .reduce<MenuItem | undefined>((in_, name) => in_?.submenu?.find(({ label }) => label === name), {
          submenu: menu?.items,
        });
      choose(item ?? missing(press.item));
      break;
    }
    case "press": {
      const items = shown.menu?.items.flatMap(({ submenu = [] }) => submenu) ?? [];
      const keysOf = ({ accelerator, role }: MenuItem) => accelerator ?? (role && KEYS[role]);
      choose(items.find((item) => keysOf(item) === press.keys) ?? missing(press.keys));
      break;
    }
    case "click notification":
    case "close notification":
    case "let time out": {
      if (!shown.notifications.has(press.id)) missing(`notification ${press.id}`);
      const notification = heldNotification(press.id);
      if (press.do === "let time out") moveToCentre(press.id);
      else takeAway(press.id);
      if (press.do === "click notification") {
        Notification.tellActivation();
        notification?.emit("click");
      } else {
        notification?.emit("close", { reason: press.do === "let time out" ? "timedOut" : "userCanceled" });
      }
      break;
    }
    case "answer":
    case "pick": {
      const dialog = shown.dialogs.get(press.id) ?? missing(`dialog ${press.id}`);
      dialog.answer(press.do === "answer" ? { button: press.button } : { folder: press.folder ?? undefined });
      break;
    }
    case "set":
      Object.assign(settings, press.settings);
      changes.emit("preferences");
      if (press.settings.displays) screen.emit("display-metrics-changed");
      break;
    case "start again":
      app.emit("second-instance", {}, press.argv);
      break;
    case "let pass":
      passTime(press.seconds);
      break;
    case "restart Explorer":
      for (const window of windows) window.meetNewTaskbar();
      break;
    case "sign out":
      for (const window of [...windows]) window.emit("query-session-end");
      // The other programs are asked, too.
      await Promise.all([...windows].map(({ webContents }) => webContents.executeJavaScript("0")));
      await new Promise(setImmediate);
      if (press.isCalledOff) break;
      for (const window of [...windows]) window.emit("session-end");
      cutBrowserOff().finally(() => process.exit());
      break;
    default:
      missing(JSON.stringify(press));
  }
}

async function pressWindow(window: BrowserWindow, press: Extract<Press, { window: number }>): Promise<void> {
  switch (press.do) {
    case "drag":
      window.drag(press.to);
      break;
    case "crash":
      await window.webContents.crash();
      break;
    case "back":
    case "forward":
      window.emit("app-command", {}, `browser-${press.do === "back" ? "backward" : "forward"}`);
      break;
    default:
      window[press.do]();
  }
}

/** The keys that the shell itself gives to what the system does. */
const KEYS: Record<string, string> = { zoomIn: "Ctrl+Plus", zoomOut: "Ctrl+-", resetZoom: "Ctrl+0" };

const ZOOMS: Record<string, number | undefined> = { zoomIn: 0.5, zoomOut: -0.5, resetZoom: undefined };

function choose(item: MenuItem): void {
  if (item.type === "checkbox") item.checked = !item.checked;
  const window = BrowserWindow.getFocusedWindow();
  if (item.role === "reload" || item.role === "forceReload") window?.webContents.reload();
  else if (item.role && item.role in ZOOMS) window?.webContents.zoomBy(ZOOMS[item.role]);
  else if (item.role === "close" || item.role === "minimize") window?.[item.role]();
  else if (item.role) throw new Error(`Nothing here does "${item.role}".`);
  else item.click?.({ checked: item.checked ?? false });
}

const findWindow = (id: number) => [...windows].find((window) => window.id === id) ?? missing(`window ${id}`);

function missing(what: string): never {
  throw new Error(`There is no ${what}.`);
}
