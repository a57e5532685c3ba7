import { beforeEach, expect, test, vi } from "vitest";
import { NotSignedIn, UNVERIFIED } from "../../../../account/not-signed-in.ts";
import { NO_ANSWER } from "../../../../account/refusals.ts";
import { refreshAndAnswer } from "../../../actions/guard.ts";
import { POST } from "./route.ts";

const KEY = "0123456789abcdef0123456789abcdef";
const HOST = "127.0.0.1:4319";

const { framework, renameAction, startAction, accessProblem } = vi.hoisted(() => ({
  framework: { headers: new Headers() },
  renameAction: vi.fn(),
  startAction: vi.fn(),
  accessProblem: vi.fn(async () => "Use a second factor."),
}));
vi.mock("next/headers.js", () => ({ headers: async () => framework.headers }));
vi.mock("../../../actions/index.ts", () => ({
  plannerActions: { renameAction, startAction },
  CONTROLS_COMPUTERS: new Set(["startAction"]),
  NEEDS_NO_SIGN_IN: new Set(),
}));
vi.mock("../../../../account/connection.ts", async (original) => ({
  ...(await original<object>()),
  computerAccessProblem: accessProblem,
}));

beforeEach(() => {
  vi.stubEnv("OMBRISK_UI_SECRET", KEY);
  vi.stubEnv("OMBRISK_DB", "/nowhere/planner.db");
  vi.stubEnv("TAVRENLY_BUILD", "new");
  vi.spyOn(console, "error").mockReturnValue();
  renameAction.mockReset();
});

async function call(headers: Record<string, string> = {}, name = "renameAction", body = '["a", null]') {
  const page = {
    host: HOST,
    origin: `http://${HOST}`,
    "content-type": "application/json",
    cookie: `tn_ui=${KEY}`,
  };
  framework.headers = new Headers({ ...page, ...headers });
  const request = new Request(`http://${HOST}/api/actions/${name}`, {
    method: "POST",
    headers: framework.headers,
    body,
  });
  const response = await POST(request, { params: Promise.resolve({ name }) });
  return [response.status, await response.json()];
}

test("a page's call runs the action with its arguments, and answers what it answers", async () => {
  renameAction.mockResolvedValueOnce(refreshAndAnswer({ ok: true, message: "Renamed" }));
  expect(await call({ "x-tavrenly-build": "new" })).toEqual([
    200,
    { ok: true, message: "Renamed", refresh: true },
  ]);
  expect(renameAction).toHaveBeenCalledWith("a", null);
  expect(await call()).toEqual([200, null]);
});

test("what an action raises reaches the page in its own words", async () => {
  renameAction.mockRejectedValueOnce(new Error("That area is gone."));
  expect(await call()).toEqual([500, { error: "That area is gone." }]);
  // The page sends again what met silence.
  for (const silence of [new NotSignedIn(UNVERIFIED), new Error(NO_ANSWER)]) {
    renameAction.mockRejectedValueOnce(silence);
    expect(await call()).toEqual([503, { error: silence.message }]);
  }
});

test("who may not control computers reads why, and only of what controls one", async () => {
  expect(await call({}, "startAction")).toEqual([200, { ok: false, error: "Use a second factor." }]);
  expect(startAction).not.toHaveBeenCalled();
  expect(await call()).toEqual([200, null]);
});

test("nothing runs for other pages, other callers, older pages or unknown names", async () => {
  const cases: [Parameters<typeof call>, number][] = [
    [[{ origin: "http://example.com" }], 403],
    [[{ origin: "null" }], 403],
    [[{ "content-type": "text/plain" }], 415],
    [[{ "x-tavrenly-build": "old" }], 409],
    [[{}, "constructor"], 404],
    [[{}, "renameAction", '{"length": 1}'], 400],
    [[{}, "renameAction", "not JSON"], 400],
    [[{ cookie: "tn_ui=", "x-tavrenly-ui": KEY }], 500],
  ];
  for (const [given, status] of cases) expect([given, (await call(...given))[0]]).toEqual([given, status]);
  expect(await call({ cookie: "" })).toEqual([500, { error: "Only Tavrenly's own window can do that." }]);
  expect(renameAction).not.toHaveBeenCalled();
});
