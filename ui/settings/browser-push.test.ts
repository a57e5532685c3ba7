import { expect, test } from "vitest";
import { createTranslator } from "../../server/domain/translate.ts";
import { browserLabel, pushState } from "./browser-push.ts";

const IPHONE =
  "Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X) Version/18.0 Mobile/15E148 Safari/604.1";
const EDGE = "Mozilla/5.0 (Windows NT 10.0; Win64; x64) Chrome/140.0.0.0 Safari/537.36 Edg/140.0.0.0";

const browser = {
  isApp: false,
  canPush: true,
  userAgent: EDGE,
  isInstalled: false,
  permission: "default",
  endpoint: null,
  known: ["https://push/1"],
} as const;

test.each([
  ["off", {}],
  ["on", { endpoint: "https://push/1" }],
  // Turned off from another browser.
  ["off", { endpoint: "https://push/2", permission: "granted" }],
  ["blocked", { permission: "denied" }],
  ["unsupported", { canPush: false }],
  ["install", { canPush: false, userAgent: IPHONE }],
  ["unsupported", { canPush: false, userAgent: IPHONE, isInstalled: true }],
  ["unsupported", { isApp: true, endpoint: "https://push/1" }],
] as const)("notifications are %s with %o", (state, facts) => {
  expect(pushState({ ...browser, ...facts })).toBe(state);
});

test("a browser is called by its own name and its system's", () => {
  const agents = [
    IPHONE,
    EDGE,
    "Mozilla/5.0 (Windows NT 10.0; rv:140.0) Gecko/20100101 Firefox/140.0",
    "Mozilla/5.0 (Linux; Android 10; K) Chrome/140.0.0.0 Mobile Safari/537.36",
    "Mozilla/5.0 (iPad; CPU OS 18_0 like Mac OS X) CriOS/140.0 Mobile/15E148 Safari/604.1",
    "Chrome/140.0.0.0",
    "Lynx",
  ];
  expect(agents.map((agent) => browserLabel(agent, createTranslator("en")))).toEqual([
    "Safari on iPhone",
    "Edge on Windows",
    "Firefox on Windows",
    "Chrome on Android",
    "Chrome on iPad",
    "Chrome",
    "Browser",
  ]);
});
