/*
 * Starts a headless Chromium and speaks its developer protocol over two pipes. Messages are JSON
 * texts that each end with a zero character; a numbered one settles the request with that number,
 * and one without goes as an event to its session. New pages are held before they load, so that
 * only those asked for through "newPage" go on and others are closed. The start settles once pages
 * are attached by themselves and the debugging address is known.
 */
import { spawn } from "node:child_process";
import { EventEmitter, once } from "node:events";
import type { CDPSession } from "playwright-core";
import { browserProgram, WITHOUT } from "../../tools/browser-program.ts";
import { ADDRESSES } from "./network.ts";

/** Chromium's own protocol for its developer tools, for the browser or one of its pages. */
export type Session = Pick<CDPSession, "send" | "on">;

type Answer = {
  id?: number;
  method?: string;
  params?: object;
  sessionId?: string;
  result?: unknown;
  error?: Error;
};

/** The address that every new page of ours begins with: a page that a page opens has none yet. */
const OURS = "about:blank#ours";

export type Chromium = Awaited<ReturnType<typeof startChromium>>;

/** It ends with this process: then nobody holds the other end of its pipe. */
export async function startChromium(profile: string) {
  const program = spawn(
    browserProgram(),
    [
      ...["--headless", "--no-sandbox", "--remote-debugging-pipe", "--remote-debugging-port=0"],
      ...["--no-startup-window", "--no-first-run", "--no-default-browser-check", "--disable-sync"],
      ...["--disable-background-networking", "--disable-component-update", "--disable-extensions"],
      ...["--disable-dev-shm-usage", "--password-store=basic", "--use-mock-keychain"],
      `--disable-features=${WITHOUT.join()}`,
      ADDRESSES,
      `--user-data-dir=${profile}`,
    ],
    { stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"] },
  );
  // With --remote-debugging-pipe Chromium reads commands from descriptor 3 and writes answers and
  // events to descriptor 4.
  const [, , errors, input, output] = program.stdio;

  let sent = 0;
  const waiting = new Map<number, (answer: Answer) => void>();
  const sessions = new Map<string, EventEmitter>();
  // The browser itself has no session id; it is kept under the empty one, where messages without
  // an id are delivered too.
  const openSession = (sessionId = ""): Session => {
    const events = new EventEmitter();
    sessions.set(sessionId, events);
    const send = async (method: string, params: object = {}) => {
      const id = ++sent;
      // The promise's function runs at once, so the number is registered before the request is
      // written.
      const answer = new Promise<Answer>((resolve) => waiting.set(id, resolve));
      (input as NodeJS.WritableStream).write(
        `${JSON.stringify({ id, method, params, ...(sessionId && { sessionId }) })}\0`,
      );
      const { result, error } = await answer;
      if (error) throw new Error(`${method}: ${error.message}`);
      return result;
    };
    return Object.assign(events, { send }) as unknown as Session;
  };

  let rest = "";
  (output as NodeJS.ReadableStream).setEncoding("utf8").on("data", (text: string) => {
    // A chunk may end inside a message. From one whole message, a zero and half of the next, the
    // first is handled now and the half waits in "rest" for the next chunk.
    const messages = (rest + text).split("\0");
    rest = messages.pop()!;
    for (const message of messages) {
      const answer: Answer = JSON.parse(message);
      if (answer.id) {
        waiting.get(answer.id)?.(answer);
        waiting.delete(answer.id);
      } else {
        sessions.get(answer.sessionId ?? "")?.emit(answer.method!, answer.params);
      }
    }
  });

  const address = Promise.withResolvers<string>();
  errors!.setEncoding("utf8").on("data", (text: string) => {
    const found = /listening on ws:\/\/([^/]+)/.exec(text);
    // Only host and port are kept of the socket's address. Further matches change nothing, as a
    // promise settles once.
    if (found) address.resolve(`http://${found[1]}`);
  });

  const browser = openSession();
  const newPages: ((page: { session: Session; targetId: string }) => void)[] = [];
  browser.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
    const session = openSession(sessionId);
    // Nothing that a page opens by itself may begin to load.
    if (targetInfo.url !== OURS) {
      browser.send("Target.closeTarget", { targetId: targetInfo.targetId });
      // The page that opens it waits for that.
      session.send("Runtime.runIfWaitingForDebugger").catch(() => {});
      return;
    }
    session.send("Runtime.runIfWaitingForDebugger");
    // Pages are handed out in the order they were asked for, the first waiting caller getting the
    // first page.
    newPages.shift()?.({ session, targetId: targetInfo.targetId });
  });
  await browser.send("Target.setAutoAttach", {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: "page" }],
  });

  return {
    browser,
    /** For a test's own connection to the pages. */
    address: await address.promise,
    async newPage() {
      // The caller joins the queue before the page is requested, since the page may be attached
      // before the request is answered.
      const page = new Promise<{ session: Session; targetId: string }>((resolve) => newPages.push(resolve));
      await browser.send("Target.createTarget", { url: OURS, newWindow: true });
      return page;
    },
    /** Lets it write what it keeps. */
    async close() {
      // The exit is listened for before the request goes out, so that a quick end isn't missed.
      const end = once(program, "exit");
      browser.send("Browser.close").catch(() => {});
      await end;
    },
    async kill() {
      const end = once(program, "exit");
      // Unlike "close", this gives the browser no chance to write what it still holds.
      program.kill("SIGKILL");
      await end;
    },
  };
}
