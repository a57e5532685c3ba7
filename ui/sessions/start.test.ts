import { beforeEach, expect, test, vi } from "vitest";
import { listen, type RunSheetRequest } from "../shell/events.ts";
import { askForChangesOn, resumeSessionOrAsk, startSessionOrAsk } from "./start.ts";

const sent: string[] = [];
const asked: RunSheetRequest[] = [];
let answer: object;

beforeEach(() => {
  sent.length = 0;
  asked.length = 0;
  vi.stubGlobal("window", new EventTarget());
  listen("tavrenly:remote-start", (request) => asked.push(request));
  vi.stubGlobal("fetch", async (path: string, { body }: { body: string }) => {
    sent.push(path.replace("/api/actions/", "") + body);
    return Response.json(answer);
  });
});

test("work that belongs on another computer is handed to the run sheet, with only an agent's name as one", async () => {
  answer = { ok: false, error: "It runs elsewhere.", remote: true, deviceId: "desk", pinned: true };
  const session = { id: "s1", taskId: 7, agent: "claude", surface: "cloud" } as const;
  expect(await startSessionOrAsk(7, "human", "terminal")).toMatchObject({ ok: true });
  expect(await startSessionOrAsk(7, "codex", null)).toMatchObject({ ok: true });
  expect(await resumeSessionOrAsk(session, "desktop")).toMatchObject({ ok: true });
  askForChangesOn(session, "desk", "Blue");
  expect(sent).toEqual([
    'startSessionAction[7,null,"terminal"]',
    'startSessionAction[7,"codex",null]',
    'resumeSessionAction["s1","desktop"]',
  ]);
  const goesOn = { taskId: 7, sessionId: "s1", agent: "claude", from: "cloud", deviceId: "desk" };
  expect(asked).toMatchObject([
    { kind: "start", taskId: 7, agent: null, surface: "terminal", deviceId: "desk", pinned: true },
    { kind: "start", taskId: 7, agent: "codex", surface: null, deviceId: "desk", pinned: true },
    { kind: "resume", ...goesOn, to: "desktop" },
    { kind: "changes", ...goesOn, to: null, text: "Blue" },
  ]);
});

test("any other answer is the caller's", async () => {
  answer = { ok: false, error: "Unknown agent" };
  expect(await startSessionOrAsk(7, "claude")).toEqual(answer);
  expect(asked).toEqual([]);
});
