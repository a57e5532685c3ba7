/*
 * Tests how the planner and its notes open, place and close task notes, against a simulated
 * desktop and a stubbed fetch. Each test sets the fields of the shared server object and sends
 * messages as the planner or as a note, then checks the answers, the open notes and what was
 * posted. The object is renewed before each test, and the stub reads it at each request, so a
 * change in mid-test counts from the next request on.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Question, Wish } from "../channels.ts";
import { registerTaskNoteControls } from "./controls.ts";
import { desktopRecord, MAIN, openNote, SECOND, stampOf, type WindowRecord } from "./desktop.testing.ts";
import { createNotesExchange } from "./exchange.ts";

/** What the server says, and what it was told. */
let server: { scope: string | null; tasks: object[]; requests: object[]; posts: Post[]; isUp: boolean };
type Post = { receive: boolean; results: object[]; notes: object[] };

beforeEach(() => {
  // The clock stands still unless moved, so a timeout of minutes passes at once and an expiry one
  // millisecond ago is exact. vi.waitFor moves the fake timers on while it polls.
  vi.useFakeTimers();
  server = { scope: "local", tasks: [], requests: [], posts: [], isUp: true };
  // A request without a body counts as a mere question and isn't recorded. Agents' requests go out
  // only to a post that says it receives, and the ids of all results posted come back as
  // acknowledged.
  vi.stubGlobal("fetch", async (_: string, { body }: RequestInit) => {
    const { scope, tasks, requests, posts, isUp } = server;
    if (!isUp) throw new TypeError("fetch failed");
    const post: Post | null = body ? JSON.parse(String(body)) : null;
    if (post) posts.push(post);
    const acknowledged = (post?.results as { id: string }[] | undefined)?.map(({ id }) => id);
    return Response.json({ scope, tasks, requests: post?.receive ? requests : [], acknowledged });
  });
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

/**
 * The creation stamp goes with the id, as floatTask sends both.
 */
const taskOf = (id: number) => ({ id, createdAt: stampOf(id) });

function openDesktop(areas = [MAIN]) {
  const record = desktopRecord({ areas });
  const { planner, say, desktop } = record;
  registerTaskNoteControls(desktop);
  const ask = (name: Question | Wish, ...values: unknown[]) => say(planner, name, ...values);
  // The last question the planner heard, or null once it was withdrawn.
  const question = () =>
    planner.heard("onTaskNoteDisplayRequest") as { requestId: string; count: number } | null;
  const float = (id: number) => ask("floatTask", id, "local", stampOf(id)) as Promise<unknown>;
  return { ...record, ask, question, float };
}

test("all open tasks become notes, as many as the display takes", async () => {
  const { ask } = openDesktop([SECOND]);
  expect(await ask("toggleTaskNotes")).toEqual({
    ...{ count: 0, visible: false, ok: true },
    message: "You have no open tasks to show.",
  });
  // Two more than the display holds: twelve open, and the answer reports the shortfall with ok
  // false although notes are visible.
  server.tasks = Array.from({ length: 14 }, (_, index) => taskOf(index + 1));
  expect(await ask("toggleTaskNotes")).toMatchObject({
    ...{ count: 12, visible: true, ok: false },
    error: expect.stringMatching(/^Opened 12 of 14 notes\. This display has no room/),
  });
  // To hide them needs no server, to show another account's would be wrong.
  server.isUp = false;
  // The toggle hides first, from what is already open. The next one would show them again, must
  // ask the server, and gets null while that is down.
  expect(await ask("toggleTaskNotes")).toEqual({ count: 12, visible: false });
  expect(await ask("toggleTaskNotes")).toBeNull();
  server.isUp = true;
  server.scope = null;
  expect(await ask("toggleTaskNotes")).toEqual({ count: 0, visible: false });
});

test("with several displays the user is asked, and nobody else may answer", async () => {
  const { ask, question, float, planner, desktop, say } = openDesktop([MAIN, SECOND]);
  const opened = float(1);
  // The opening stays pending until the question is answered, so it can't be awaited before the
  // answer below.
  await vi.waitFor(() => expect(question()).toMatchObject({ count: 1, defaultDisplay: null }));
  const { requestId } = question()!;
  // While one question is open, a second task is turned away rather than queued.
  expect(await float(2)).toBe(false);
  const answer = { displayId: "2", remember: true };
  // Wrong in turn are the request id, the display, which doesn't exist, and the missing remember.
  // None of them uses up the question, as the right answer still works afterwards.
  const refused = [
    ask("chooseTaskNoteDisplay", "other", answer),
    ask("chooseTaskNoteDisplay", requestId, { ...answer, displayId: "3" }),
    ask("chooseTaskNoteDisplay", requestId, { displayId: "2" }),
  ];
  // The planner tells of a changed address within its page too.
  const navigate = (isSameDocument: boolean) =>
    planner.webContents.emit("did-start-navigation", { isMainFrame: true, isSameDocument });
  navigate(true);
  expect([...refused, ask("chooseTaskNoteDisplay", requestId, answer)]).toEqual([false, false, false, true]);
  expect([await opened, question()]).toEqual([{ ok: true }, null]);
  // An answered question is gone, so the same answer fails the second time.
  expect(ask("chooseTaskNoteDisplay", requestId, answer)).toBe(false);
  // Remembered, it isn't asked for again.
  expect(await float(2)).toEqual({ ok: true });
  expect([...desktop.notes.open.values()].map(({ displayId }) => displayId)).toEqual(["2", "2"]);

  // A note, unlike the planner, may neither float another task nor toggle them all.
  const note = openNote(desktop, 2, { display: "2" }).window;
  expect(await say(note, "floatTask", 3, "local", stampOf(3))).toBe(false);
  expect(await say(note, "toggleTaskNotes")).toBeNull();
});

test("a question ends with its page, and nothing opens", async () => {
  const { question, float, planner, desktop } = openDesktop([MAIN, SECOND]);
  // The window closes, its main frame goes to another document, or five minutes pass.
  const ends = [
    () => planner.emit("close"),
    () => planner.webContents.emit("did-start-navigation", { isMainFrame: true, isSameDocument: false }),
    () => vi.advanceTimersByTime(300_000),
  ];
  for (const end of ends) {
    const opened = float(1);
    await vi.waitFor(() => expect(question()).toMatchObject({ count: 1 }));
    end();
    // An abandoned question still resolves the call with ok true, so the caller doesn't hang; that
    // nothing opened shows in the count of 0.
    expect([await opened, question(), desktop.notes.open.size]).toEqual([{ ok: true }, null, 0]);
  }
  // Three questions came and went, so a listener left behind by one of them would show here.
  expect(planner.webContents.listenerCount("did-start-navigation")).toBe(0);
});

test("a note speaks for itself alone, and leads to planner pages only", () => {
  const { desktop, planner, say } = openDesktop();
  const { window } = openNote(desktop, 1);
  const leads = (from: WindowRecord, page: string) => say(from, "showFloatingTask", page);
  // All five are refused: a space in the path, another origin, a page that isn't on offer, an
  // extra parameter and a trailing line break.
  expect(
    [
      "/project/a b?task=A-1",
      "https://example.com/today",
      "/settings",
      "/inbox?task=INB-1&x=1",
      "/inbox\n",
    ].map((page) => leads(window, page)),
  ).toEqual(Array(5).fill(false));
  // These two commands belong to notes, so even the planner is refused.
  expect([leads(planner, "/today"), say(planner, "closeTaskNote")]).toEqual([false, false]);
  // With one character added, the frame's address is no longer the note's own, and the same
  // command is refused.
  window.webContents.mainFrame.url += "#";
  expect(say(window, "closeTaskNote")).toBe(false);
});

test("notes that agents ask for open, and the server hears of each until it has", async () => {
  const { desktop } = openDesktop();
  const sync = createNotesExchange(desktop);
  const requestOf = (id: number, more = {}) => ({
    ...{ id: `request ${id}`, taskId: id, taskCreatedAt: stampOf(id), displayId: "1", remember: false },
    ...{ expiresAt: new Date(Date.now() + 60_000).toISOString(), ...more },
  });
  // The second request expired one millisecond ago. It opens nothing, yet gets a result, so that
  // the server learns of its failure.
  server.requests = [requestOf(1), requestOf(2, { expiresAt: new Date(Date.now() - 1).toISOString() })];
  await sync("local");
  // The first post fetched the requests; this second one reports back and asks for no more.
  expect(server.posts[1]).toMatchObject({
    ...{ receive: false, notes: [] },
    results: [
      { id: "request 1", status: "opened" },
      { status: "failed", note: "The request expired before the note could open." },
    ],
  });
  server.requests = Array.from({ length: 30 }, (_, index) => requestOf(index + 1, { taskId: 1 }));
  // A numeric id makes this request malformed.
  server.requests[0] = requestOf(1, { id: 5 });
  await sync("local");
  // The earlier results were acknowledged, so they aren't sent again, while the note that is open
  // is still listed.
  expect([server.posts[2]!.results, server.posts[2]!.notes]).toEqual([[], [taskOf(1)]]);
  // Thirty requests came in, but one report carries 23 results.
  expect(server.posts[3]!.results).toHaveLength(23);

  // A server without a scope closes the notes that are open.
  server.scope = null;
  await sync("local");
  expect(desktop.notes.open.size).toBe(0);
  await sync(null);
  // The sync without a scope posted nothing: two posts from each of the first two rounds and one
  // from the third make five.
  expect(server.posts).toHaveLength(5);
});
