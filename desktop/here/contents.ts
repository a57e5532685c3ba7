/*
 * Plays the shell's page object and its message channels on top of a Chromium page. Calls are
 * queued behind the promise of the started page, while events from the browser update the address,
 * history and load kept here, so that the getters can answer at once. Messages from a page arrive
 * through a binding and go to the listeners or handlers of ipcMain; messages to it are sent as
 * events on its global scope. Zoom is shared between pages unless one has been isolated.
 */
import { EventEmitter, once } from "node:events";
import { readFileSync } from "node:fs";
import type { Bounds, Contents, Message, Shell, WindowOptions } from "../shell.ts";
import { browser } from "./browser.ts";
import type { Session } from "./chromium.ts";
import { runBridge } from "./page.ts";
import { isGranted, PERMISSIONS } from "./session.ts";
import { changes, colorScheme, settings } from "./system.ts";

const BINDING = "shellPost";

type Answer = Parameters<Shell["ipcMain"]["handle"]>[1];

const answers = new Map<string, Answer>();

export const ipcMain = Object.assign(new EventEmitter(), {
  handle(channel: string, answer: Answer) {
    if (answers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`);
    answers.set(channel, answer);
  },
});

/**
 * Being async, it turns a missing handler or one that throws into a rejection, which the page then
 * gets as an error.
 */
async function answerTo(channel: string, event: Message, values: unknown[]): Promise<unknown> {
  const answer = answers.get(channel);
  if (!answer) throw new Error(`No handler registered for '${channel}'`);
  return answer(event, ...values);
}

/** Emits what the user or a page is about to do, and tells whether no listener prevented it. */
export function userMay(target: EventEmitter, event: string, details: object = {}, ...values: unknown[]) {
  let may = true;
  const preventDefault = () => {
    may = false;
  };
  // Listeners run within this call, so a preventDefault that comes later, say after an await, has
  // no effect on the result.
  target.emit(event, { ...details, preventDefault }, ...values);
  return may;
}

/**
 * "asks" is the number under which the page waits for an answer; without it the message is a mere
 * wish.
 */
type Posted = { channel: string; values: unknown[]; asks?: number };
/**
 * The loader's id is unknown until the browser has answered the request to navigate.
 */
type Load = PromiseWithResolvers<void> & { url: string; loaderId?: string };
type Page = { session: Session; targetId: string; windowId: number };

export const pages = new Set<WebContents>();

/** In steps of a fifth. All pages share it that aren't isolated. */
let sharedZoom = 0;

/** The page of a window. */
export class WebContents extends EventEmitter implements Contents {
  readonly id: number;
  readonly mainFrame: { readonly url: string };
  readonly page: Promise<Page>;
  /**
   * The name of the event by which this page receives messages, random so that it doesn't meet one
   * of the page's own.
   */
  #inbox = crypto.randomUUID();
  #ended = false;
  #crashed = false;
  #url = "";
  #history: { currentIndex: number; entries: { id: number }[] } = { currentIndex: 0, entries: [] };
  #load: Load | null = null;
  #lastLoaded = "";
  #isVisible = true;
  /** A page that is never throttled never hears that it is hidden. */
  #isThrottled: boolean;
  #isReady = false;
  /** The address to which the page wanted to go and may not. */
  #refused: string | null = null;
  #open: (request: { url: string }) => unknown = () => {};
  #size = { width: 0, height: 0 };
  #ownZoom: number | null = null;

  readonly navigationHistory = {
    canGoBack: () => this.#history.currentIndex > 0,
    canGoForward: () => this.#history.currentIndex < this.#history.entries.length - 1,
    goBack: () => this.#goBy(-1),
    goForward: () => this.#goBy(1),
    clear: () => {
      // Emptied here at once, so that canGoBack is false right after the call; the browser's own
      // list follows and is read back.
      this.#history = { currentIndex: 0, entries: [] };
      this.#do(async ({ session }) => {
        await session.send("Page.resetNavigationHistory");
        await this.#readHistory(session);
      });
    },
  };

  constructor(id: number, preferences: WindowOptions["webPreferences"]) {
    super();
    this.id = id;
    // Inside the getter below, "this" would be the frame, so the page's function is taken out
    // first.
    const url = this.getURL;
    this.mainFrame = {
      get url() {
        return url();
      },
    };
    this.#isThrottled = preferences.backgroundThrottling !== false;
    this.page = this.#start(preferences);
    pages.add(this);
    changes.on("preferences", this.#followPreferences);
  }

  getURL = () => this.#url;
  isDestroyed = () => this.#ended;
  isCrashed = () => this.#crashed;

  async #start({ preload, additionalArguments = [] }: WindowOptions["webPreferences"]): Promise<Page> {
    const { browser: chromium, newPage } = await browser();
    const { session, targetId } = await newPage();
    const { windowId } = await chromium.send("Browser.getWindowForTarget", { targetId });
    const page = { binding: BINDING, inbox: this.#inbox, arguments: additionalArguments };
    // The preload script becomes the body of a function with the CommonJS names as parameters. It
    // is put into the page as text together with runBridge, so neither can reach variables of this
    // process.
    const bridge = `function (require, process, module, exports) {\n${readFileSync(preload, "utf8")}\n}`;
    // The listeners are in place before the events are switched on below.
    this.#follow(session, targetId);
    await Promise.all([
      session.send("Page.enable"),
      session.send("Inspector.enable"),
      session.send("Runtime.enable"),
      session.send("Page.setLifecycleEventsEnabled", { enabled: true }),
      session.send("Runtime.addBinding", { name: BINDING }),
      session.send("Page.addScriptToEvaluateOnNewDocument", {
        source: `(${runBridge})(${JSON.stringify(page)}, ${bridge});`,
      }),
      // Only whole pages are held up, so that everything else comes as fast as ever.
      session.send("Fetch.enable", { patterns: [{ resourceType: "Document" }] }),
      session.send("Emulation.setEmulatedMedia", mediaFeatures()),
      ...Object.entries(PERMISSIONS).map(([permission, name]) =>
        chromium.send("Browser.setPermission", {
          permission: { name },
          setting: isGranted(this, permission) ? "granted" : "denied",
        }),
      ),
    ]);
    // Work queued meanwhile starts only now, with the bridge, the binding and the permissions set.
    return { session, targetId, windowId };
  }

  #follow(session: Session, mainFrame: string): void {
    // The context id goes along so that the answer returns to the very document that asked, not to
    // one that has replaced it.
    session.on("Runtime.bindingCalled", ({ payload, executionContextId }) =>
      this.#receive(session, JSON.parse(payload), executionContextId),
    );
    session.on("Inspector.targetCrashed", () => {
      this.#crashed = true;
      this.emit("render-process-gone");
    });
    session.on("Page.windowOpen", ({ url }) => this.#open({ url }));
    session.on("Page.frameRequestedNavigation", ({ frameId, url, disposition }) => {
      // A link meant for a new tab or window goes to the open handler. In the main frame, a
      // refused address is only noted here; the paused request that follows is the one that gets
      // stopped.
      if (disposition !== "currentTab") this.#open({ url });
      else if (frameId === mainFrame && !userMay(this, "will-navigate", { url })) this.#refused = url;
    });
    session.on("Fetch.requestPaused", ({ requestId, frameId, request, redirectedRequestId }) => {
      const { url } = request;
      // Other frames may go anywhere. A redirect asks the listeners itself, because its address
      // wasn't known when the navigation was asked about.
      const mayGo =
        frameId !== mainFrame ||
        (redirectedRequestId ? userMay(this, "will-redirect", { url }) : url !== this.#refused);
      if (mayGo) session.send("Fetch.continueRequest", { requestId }).catch(() => {});
      else session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" }).catch(() => {});
      // A refusal counts for one paused request, so the app can still load the same address later.
      this.#refused = null;
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id !== mainFrame) return;
      // The protocol gives the fragment apart from the address: "/today" and "#late" are joined to
      // "/today#late".
      this.#url = frame.url + (frame.urlFragment ?? "");
      // Another document has taken the place of the one being loaded, so the waiting caller gets
      // ERR_ABORTED.
      if (this.#load?.loaderId && this.#load.loaderId !== frame.loaderId) this.#replaceLoad();
      this.#readHistory(session);
    });
    session.on("Page.frameStartedNavigating", ({ frameId, navigationType }) => {
      const isSameDocument = /sameDocument/i.test(navigationType);
      // A move within the document is told by the next listener; telling it here too would
      // announce it twice.
      if (!isSameDocument) this.#tellNavigation(frameId === mainFrame, isSameDocument);
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      this.#tellNavigation(frameId === mainFrame, true);
      if (frameId !== mainFrame) return;
      this.#url = url;
      this.#readHistory(session);
    });
    session.on("Page.lifecycleEvent", ({ frameId, loaderId, name }) => {
      // The blank page at the start also fires "load", but must count neither as loaded nor as
      // ready to show.
      if (frameId !== mainFrame || name !== "load" || !this.#url || this.#url.startsWith("about:")) return;
      this.#lastLoaded = loaderId;
      this.#crashed = false;
      // The load's promise is resolved before the events go out, and "ready-to-show" comes before
      // "did-finish-load".
      if (this.#load?.loaderId === loaderId) this.#finishLoad();
      this.#tellReady();
      this.emit("did-finish-load");
    });
  }

  #tellNavigation(isMainFrame: boolean, isSameDocument: boolean): void {
    this.emit("did-start-navigation", { isMainFrame, isSameDocument });
  }

  load(url: string): Promise<void> {
    this.#replaceLoad();
    const load: Load = { url, ...Promise.withResolvers<void>() };
    this.#load = load;
    this.#do(async ({ session }) => {
      // A newer load may have come before this one's turn, and then it doesn't navigate at all.
      // The same check after the answer keeps an old result from settling the newer load.
      if (this.#load !== load) return;
      const { loaderId, errorText } = await session.send("Page.navigate", { url });
      if (this.#load !== load) return;
      // The "load" event can arrive before this answer and then finds no id to match. In that case
      // #lastLoaded already holds the id, and the load is finished below.
      load.loaderId = loaderId;
      if (errorText) this.#failLoad(errorText.replace("net::", ""));
      // An address within the same page loads nothing.
      else if (!loaderId || loaderId === this.#lastLoaded) this.#finishLoad();
    });
    return load.promise;
  }

  #finishLoad(): void {
    this.#load?.resolve();
    this.#load = null;
  }

  #failLoad(code: string): void {
    const load = this.#load;
    // Cleared before the rejection. With no load under way the call does nothing, so replacing is
    // harmless at any time.
    this.#load = null;
    load?.reject(Object.assign(new Error(`${code} loading '${load.url}'`), { code, url: load.url }));
  }

  #replaceLoad = () => this.#failLoad("ERR_ABORTED");

  #tellReady(): void {
    // Told once in a page's life, and not while it is hidden; setVisible tries again when a loaded
    // page is shown.
    if (this.#isReady || !this.#isVisible || !settings.tellsReady) return;
    this.#isReady = true;
    this.emit("ready-to-show");
  }

  reload(): void {
    this.#do(({ session }) => session.send("Page.reload"));
  }

  #goBy(steps: number): void {
    this.#do(async ({ session }) => {
      await this.#readHistory(session);
      // Beyond either end there is no entry, and nothing happens: index 0 and one step back looks
      // up -1.
      const entry = this.#history.entries[this.#history.currentIndex + steps];
      if (entry) await session.send("Page.navigateToHistoryEntry", { entryId: entry.id });
    });
  }

  /** The shell itself always knows it. */
  async knowHistory(): Promise<void> {
    await this.#readHistory((await this.page).session);
  }

  async crash(): Promise<void> {
    const gone = once(this, "render-process-gone");
    // Nobody is left to answer.
    this.#do(({ session }) => session.send("Page.crash").catch(() => {}));
    await gone;
  }

  async #readHistory(session: Session): Promise<void> {
    // A page that is being replaced has none; the next one tells again.
    const none = () => this.#history;
    this.#history = await session.send("Page.getNavigationHistory").catch(none);
  }

  setVisible(isVisible: boolean): void {
    this.#isVisible = isVisible;
    if (this.#lastLoaded) this.#tellReady();
    // A page that isn't throttled is not minimized when hidden, so it goes on believing it is
    // visible.
    if (!isVisible && !this.#isThrottled) return;
    this.#do(async ({ windowId }) => {
      const { browser: chromium } = await browser();
      const windowState = isVisible ? "normal" : "minimized";
      await chromium.send("Browser.setWindowBounds", { windowId, bounds: { windowState } });
    });
  }

  resize({ width, height }: Pick<Bounds, "width" | "height">): void {
    this.#size = { width, height };
    const zoom = this.getZoomFactor();
    // The page gets fewer but larger pixels: 1200 by 800 at one step, a factor of 1.2, becomes
    // 1000 by 667 at scale 1.2.
    const size = { width: Math.round(width / zoom), height: Math.round(height / zoom) };
    const metrics = { ...size, deviceScaleFactor: zoom, mobile: false };
    this.#do(({ session }) => session.send("Emulation.setDeviceMetricsOverride", metrics));
  }

  /**
   * An own zoom of 0 is still an own zoom, hence the check for null and not for zero.
   */
  getZoomFactor = () => 1.2 ** (this.#ownZoom ?? sharedZoom);

  /** It stays as large as it is by then. */
  setZoomMode(_: "isolated"): void {
    this.#ownZoom ??= sharedZoom;
  }

  /** Without a number it has its actual size again. */
  zoomBy(steps?: number): void {
    const next = steps === undefined ? 0 : (this.#ownZoom ?? sharedZoom) + steps;
    // With the shared zoom at 1, an isolated page that goes from 1 to 2 is drawn at 1.44 while the
    // others stay at 1.2.
    if (this.#ownZoom === null) sharedZoom = next;
    else this.#ownZoom = next;
    // Every page is measured again from its last window size, since a shared step changes all that
    // aren't isolated.
    for (const page of pages) page.resize(page.#size);
  }

  async executeJavaScript(expression: string): Promise<unknown> {
    const { session } = await this.page;
    const { result } = await session.send("Runtime.evaluate", { expression, awaitPromise: true });
    return result.value;
  }

  /**
   * A field and not a method, so that "end" can take off the same function that the constructor
   * put on.
   */
  #followPreferences = () =>
    this.#do(({ session }) => session.send("Emulation.setEmulatedMedia", mediaFeatures()));

  setWindowOpenHandler(handler: (request: { url: string }) => unknown): void {
    this.#open = handler;
  }

  send(channel: string, ...values: unknown[]): void {
    this.#do(({ session }) => this.#post(session, { channel, values }));
  }

  #post(session: Session, message: object, contextId?: number): Promise<unknown> {
    // Stringified twice: once for the message, once to make that text a literal within the
    // expression. The page receives JSON text and has to parse it.
    const event = `new CustomEvent("${this.#inbox}", { detail: ${JSON.stringify(JSON.stringify(message))} })`;
    return session.send("Runtime.evaluate", { expression: `dispatchEvent(${event})`, contextId });
  }

  async #receive(session: Session, { channel, values, asks }: Posted, contextId: number): Promise<void> {
    const event = { sender: this, senderFrame: this.mainFrame };
    if (asks === undefined) {
      ipcMain.emit(channel, event, ...values);
      return;
    }
    // A failure travels as text, because an Error turned into JSON would lose its message.
    const answer = await answerTo(channel, event, values).then(
      (value) => ({ values: [value] }),
      (error) => ({ error: `Error invoking remote method '${channel}': ${error}` }),
    );
    // The page that asked may have gone.
    await this.#post(session, { answerTo: asks, ...answer }, contextId).catch(() => {});
  }

  end(): void {
    pages.delete(this);
    this.#do(async ({ targetId }) => {
      const { browser: chromium } = await browser();
      await chromium.send("Target.closeTarget", { targetId });
    });
    // Set before the queued closing runs, so that errors from a page already gone aren't logged. A
    // load still waiting is rejected next, and "destroyed" comes last.
    this.#ended = true;
    changes.off("preferences", this.#followPreferences);
    this.#replaceLoad();
    this.emit("destroyed");
  }

  /** The shell's calls don't wait for the browser: they reach it in their order. */
  #do(work: (page: Page) => Promise<unknown>): void {
    // Work starts in the order of the calls, but one that awaits something doesn't hold up the
    // next, and a failed one doesn't stop those after it.
    this.page.then(work).catch((error) => {
      if (!this.#ended) console.error(error);
    });
  }
}

const mediaFeatures = () => ({
  features: [
    { name: "prefers-color-scheme", value: colorScheme() },
    { name: "prefers-reduced-motion", value: settings.reducedMotion ? "reduce" : "no-preference" },
  ],
});
