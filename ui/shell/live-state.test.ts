import { beforeEach, expect, test, vi } from "vitest";
import {
  dismissRequest,
  type LaunchRequestView,
  launchState,
  noteSentRequest,
  publishLaunchState,
  requestShown,
  statusAt,
} from "./live-state.ts";

const MINUTE = 60_000;
const start = Date.parse("2026-03-04T09:00:00Z");
const request = (id: string, fields: Partial<LaunchRequestView> = {}) =>
  ({
    id,
    status: "pending",
    expiresAt: new Date(start + 10 * MINUTE).toISOString(),
    ...fields,
  }) as LaunchRequestView;
const shown = () => launchState().requests.map(({ id }) => id);

beforeEach(() => {
  vi.useFakeTimers({ now: start });
  vi.stubGlobal("window", new EventTarget());
});

test("a sent request stands first until the server lists it, or for a minute", () => {
  publishLaunchState({ requests: [request("old")] });
  noteSentRequest(request("one"));
  noteSentRequest(request("two"));
  expect(shown()).toEqual(["two", "one", "old"]);
  publishLaunchState({ requests: [request("one"), request("old")] });
  expect(shown()).toEqual(["two", "one", "old"]);
  publishLaunchState(null);
  expect(shown()).toEqual(["two"]);
  vi.setSystemTime(start + MINUTE + 1);
  publishLaunchState({ codeFreshUntil: "soon" as never });
  expect(launchState()).toMatchObject({ requests: [], asks: [], codeFreshUntil: null });
});

test("a request lapses by itself and shows for ten more minutes", () => {
  const lapse = start + 10 * MINUTE;
  expect([lapse - 1, lapse].map((now) => statusAt(request("a"), now))).toEqual(["pending", "expired"]);
  expect(
    [lapse + 10 * MINUTE - 1, lapse + 10 * MINUTE].map((now) => requestShown(request("a"), now)),
  ).toEqual([true, false]);
  const decided = request("b", { status: "launched", decidedAt: new Date(start).toISOString() });
  expect(requestShown(decided, start + 10 * MINUTE)).toBe(false);
  dismissRequest("a");
  expect(requestShown(request("a"), start)).toBe(false);
});
