import { expect, test } from "vitest";
import { NO_AGENT_TOOLS } from "../../server/domain/agents.ts";
import { deviceOf } from "../../server/domain/records.testing.ts";
import { createTranslator } from "../../server/domain/translate.ts";
import type { AgentTools, Device } from "../../server/domain/types.ts";
import type { RunSheetRequest } from "../shell/events.ts";
import { type Asked, inOrder, openingOf, runPlan, wordsOf } from "./run-plan.ts";
import { lastSeenText, toolFacts } from "./run-words.ts";

const t = createTranslator("en");
const now = Date.parse("2030-01-02T10:00:00Z");
const ago = (minutes: number) => new Date(now - minutes * 60_000).toISOString();

const cli = { version: "2.1" };
const extras = { mcp: ["Figma"], plugins: [], skills: 0, hooks: [] };
const computer = (id: string, change: Partial<Device>, tools: Partial<AgentTools> = { cli }) =>
  deviceOf(id, {
    checkedAt: ago(9),
    agents: { claude: { ...NO_AGENT_TOOLS, ...tools }, codex: NO_AGENT_TOOLS },
    ...change,
  });
const shut = computer("shut", { remoteStart: "off", isDefault: true, lastSeenAt: ago(1) });
const away = computer("away", { lastSeenAt: ago(90) });
const able = computer("able", { lastSeenAt: ago(50) }, { cli, extras });
const on = computer("on", { lastSeenAt: ago(1) });
const all = [shut, away, able, on];

type Start = Extract<RunSheetRequest, { kind: "start" }>;
const start = (change: Partial<Start> = {}, task: Partial<Asked["task"]> = {}): Asked => ({
  request: { kind: "start", taskId: 7, agent: "claude", surface: null, deviceId: null, ...change },
  task: { id: 7, key: "DEV-7", title: "Tidy up", needs: [], runsOn: null, ...task },
});
const going = (change: object = {}): Asked => ({
  ...start(),
  request: {
    ...{
      kind: "resume",
      taskId: 7,
      agent: "claude",
      sessionId: "s",
      from: "terminal",
      to: null,
      deviceId: "on",
    },
    ...change,
  } as RunSheetRequest,
});

test("the sheet opens with the computer that is bound, able, suggested, known or on, in this order", () => {
  const cases: [Asked, Device[], string | null, string | null][] = [
    [start({ deviceId: "away" }, { runsOn: "shut" }), all, "on", "shut"],
    [start({ deviceId: "away", pinned: true }), all, "on", "away"],
    [going({ deviceId: "gone" }), all, "on", "gone"],
    [start({ deviceId: "away" }, { needs: ["figma"] }), all, "on", "able"],
    [start({ deviceId: "away" }), all, "on", "away"],
    [start({ deviceId: "shut" }), all, "away", "away"],
    [start(), all, null, "on"],
    [start(), [shut, away], null, "away"],
    [start({ deviceId: "away", avoid: "on" }), all, "on", "away"],
    [start({ deviceId: "away", avoid: "able" }), all, null, "on"],
    [start({ avoid: "on" }), [shut, on], "on", "on"],
    [start(), [shut], null, null],
  ];
  expect(cases.map(([asked, computers, last]) => openingOf(asked, computers, last, now).deviceId)).toEqual(
    cases.map(([, , , expected]) => expected),
  );
  const { order } = openingOf(start(), all, null, now);
  expect(order).toEqual(["on", "away", "able", "shut"]);
  const later = [computer("new", {}), { ...shut, remoteStart: "auto" } as Device, on];
  expect(inOrder(later, order).map(({ id }) => id)).toEqual(["on", "shut", "new"]);
});

const planOf = (asked: Asked, chosen: Device | null, change: object = {}, computers = all) =>
  runPlan(
    asked,
    { isFixed: asked.request.kind !== "start", computer: chosen, agent: "claude", surface: null, ...change },
    computers,
    now,
    t,
  );

test("what can't be sent says why", () => {
  const bare = computer("bare", { lastSeenAt: ago(1) }, {});
  const fixed = { isFixed: true };
  const cases: [ReturnType<typeof planOf>, string][] = [
    [planOf(start(), null, {}, []), "No computer is signed in to your account yet."],
    [planOf(start(), null, {}, [shut]), "None of your computers takes sessions from elsewhere."],
    [planOf(start(), shut, fixed), "shut refuses sessions from elsewhere."],
    [planOf(start(), null, fixed), "DEV-7 runs on a computer that isn't signed in to Tavrenly anymore."],
    [planOf(start(), null), "Pick a computer."],
    [planOf(going(), null), "The computer it ran on isn't signed in to Tavrenly anymore"],
    [planOf(going(), bare), "The Claude Code CLI isn't installed on bare, so it can't go on there."],
    [planOf(going({ to: "desktop" }), on), "The Claude app isn't installed on on, so it can't go on there."],
  ];
  for (const [plan, why] of cases) {
    expect(plan.blocked).toContain(why);
    expect(plan.isReady).toBe(false);
  }
  // Another place may do: this isn't the end.
  expect(planOf(start(), on, { surface: "desktop" })).toMatchObject({ blocked: null, isReady: false });
  expect(planOf(start(), on, { agent: null })).toMatchObject({ blocked: null, isReady: false });
  expect(planOf(start(), on)).toMatchObject({ surface: "terminal", isReady: true });
  expect(planOf(start({ surface: undefined }), on)).toMatchObject({ surface: null, isReady: true });
});

test("what will happen is told from what the computer has and how it is set", () => {
  const notes = (...given: Parameters<typeof planOf>) => planOf(...given).notes.map(({ text }) => text);
  const stops = "If Claude Code stops for a permission in its terminal, it waits for someone at on.";
  expect(notes(start(), on)).toEqual(["on starts it within seconds.", stops]);
  expect(notes(start(), on, { surface: "cloud" })).toEqual([
    "Anything in the agent's cloud waits for you at on, whatever its setting: allow it in Tavrenly there.",
  ]);
  expect(notes(start({ missingHere: ["Figma"] }, { needs: ["Figma"] }), able)).toEqual([
    "Claude Code on this computer doesn't have Figma, which DEV-7 needs.",
    "able's Claude Code has what DEV-7 needs: Figma.",
    "able isn't online (seen 50 min ago). The request waits there for 10 minutes.",
    "able starts it within seconds.",
    stops.replace("at on", "at able"),
  ]);
  const login = { state: "out" } as const;
  const asks = computer("on", { remoteStart: "ask", lastSeenAt: ago(1) }, { cli, login });
  expect(notes(going({ kind: "changes" }), asks)).toEqual([
    "It waits for you at on: allow it in Tavrenly there.",
    "Claude Code starts again in a new terminal with its last report, and reads your note as you wrote it.",
    stops,
    "The Claude Code CLI there isn't signed in: it asks for that in its terminal, at the computer.",
  ]);
  expect(notes(going({ from: "cloud" }), on)[1]).toBe(
    "A terminal on on pulls the cloud session and its branch in (claude --teleport).",
  );
  expect(notes(start(), { ...on, checkedAt: null }, { surface: "desktop" }).slice(1)).toEqual([
    "The Claude app opens with the first message written. Nothing runs until you send it there.",
    "on hasn't said yet what it has installed.",
  ]);
});

test("titles, times and tools are put into words", () => {
  const titles = [
    [start(), ""],
    [going({ kind: "changes" }), "Blue"],
    [going({ kind: "changes" }), "My answers to your questions:\n\nBlue"],
    [going({ to: "desktop" }), ""],
    [going({ from: "cloud" }), ""],
  ] as const;
  expect(titles.map(([{ request }, text]) => wordsOf(request, on, text, t).title)).toEqual([
    "Run on a computer",
    "Send changes to on",
    "Send answers to on",
    "Continue in the Claude app on on",
    "Pull into a terminal on on",
  ]);
  expect([0.5, 90, 47 * 60, 48 * 60].map((minutes) => lastSeenText(ago(minutes), now, t))).toEqual([
    "Seen 1 min ago",
    "Seen 2 h ago",
    "Seen 47 h ago",
    "Seen 31 Dec 2029",
  ]);
  const facts = (tools: Partial<AgentTools>) =>
    toolFacts("claude", { ...NO_AGENT_TOOLS, ...tools }, t).map(({ text }) => text);
  expect(facts({ cli, login: { state: "in", plan: "max" } })).toEqual([
    "CLI 2.1",
    "No Claude app",
    "Signed in, Max",
  ]);
  expect(facts({ app: { version: null }, login: { state: "in", method: "oauth" } })).toEqual([
    "No CLI",
    "Claude app",
    "Not connected",
    "Signed in (oauth)",
  ]);
});
