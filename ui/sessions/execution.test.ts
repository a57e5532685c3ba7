import { expect, test } from "vitest";
import { NO_AGENT_TOOLS } from "../../server/domain/agents.ts";
import { createTranslator } from "../../server/domain/translate.ts";
import type { AgentTools, Device } from "../../server/domain/types.ts";
import { computerOptions } from "./computer-picker.tsx";
import { deviceState, type ExecutionContext, executionIssues, taskDevice } from "./execution.tsx";
import { offeredNeeds } from "./needs-picker.tsx";

const device = (id: string, tools: Partial<AgentTools>, more: Partial<Device> = {}) =>
  ({
    id,
    name: id || "Here",
    remoteStart: "ask",
    checkedAt: "2030-01-01T10:00:00.000Z",
    lastSeenAt: null,
    revokedAt: null,
    isDefault: false,
    agents: { claude: { ...NO_AGENT_TOOLS, ...tools }, codex: NO_AGENT_TOOLS },
    ...more,
  }) as Device;

const cli = { version: "1" };
const extras = (mcp: string[]) => ({ mcp, plugins: [], skills: 0, hooks: [] });
const here = device("", { cli, extras: extras([]) }, { remoteStart: "off" });
const usual = device("usual", { cli }, { isDefault: true, remoteStart: "off" });
const able = device("able", { cli, extras: extras(["Figma", "claude.ai notion"]) });
const desktop: ExecutionContext = {
  devices: [here, usual, able],
  hereId: "",
  desktop: true,
  folders: null,
  off: [],
  isElsewhere: false,
  readAt: Date.parse("2026-03-05T10:00:00Z"),
};
const web: ExecutionContext = { ...desktop, devices: [usual, able], hereId: null, desktop: false };

test("a task runs on its own computer, else on this one, else on one that has what it needs", () => {
  const runsOn = (context: ExecutionContext, chosen: string | null, needs: string[]) => {
    const { device, local } = taskDevice(context, chosen, "claude", needs);
    return `${device?.name}${local ? ", local" : ""}`;
  };
  expect(runsOn(desktop, null, ["figma"])).toBe("Here, local");
  expect(runsOn(desktop, "able", [])).toBe("able");
  expect(runsOn(desktop, "gone", [])).toBe("undefined");
  expect(runsOn(web, null, [])).toBe("usual");
  expect(runsOn(web, null, ["figma"])).toBe("able");
  expect(runsOn(web, null, ["missing"])).toBe("usual");

  const t = createTranslator("en");
  const seen = { ...able, lastSeenAt: "2026-03-05T09:59:00Z" };
  const awake = { ...seen, name: "awake" };
  expect(runsOn({ ...web, devices: [able, awake] }, null, ["figma"])).toBe("awake");
  expect([deviceState(here, desktop, t), deviceState(here, web, t), deviceState(seen, desktop, t)]).toEqual([
    "This computer",
    "Offline",
    "Online",
  ]);
});

test("what may keep an agent from working is told, but not of its cloud", () => {
  const t = createTranslator("en");
  const issues = (chosen: string | null, surface: "terminal" | "desktop" | "cloud" | null, needs: string[]) =>
    executionIssues(desktop, chosen, "claude", surface, needs, t);
  expect(issues("gone", "terminal", ["Figma"])).toEqual(["The chosen computer isn't available any more"]);
  expect(issues("usual", "cloud", ["Figma"])).toEqual([]);
  expect(issues(null, null, [])).toEqual([]);
  expect(issues("usual", "desktop", ["Figma", "Notion"])).toEqual([
    "Claude app isn't installed on usual",
    "usual refuses starts from other computers",
    "Not reported on usual: Figma, Notion",
  ]);
  const app = device("", { app: { version: null } });
  expect(executionIssues({ ...desktop, devices: [app] }, null, "claude", null, [], t)).toEqual([
    "Claude app isn't connected to Tavrenly",
  ]);
});

test("tools that computers report under two spellings are offered once", () => {
  const other = device("other", { extras: extras(["figma", "x".repeat(49)]) });
  const offered = [...offeredNeeds([able, other], ["claude"], ["Sentry"]).values()];
  expect(offered.map(({ name, computers }) => [name, ...computers])).toEqual([
    ["Figma", "able", "other"],
    ["notion", "able"],
    ["Sentry"],
  ]);
});

test("a task's computer is chosen among those with an id, and one that is gone can still be seen", () => {
  const t = createTranslator("en");
  const labels = (context: ExecutionContext, own: string | null, inherited: string | null) =>
    computerOptions(context, own, inherited, t).map(({ label }) => label);
  expect(labels(desktop, null, null)).toEqual(["Automatic", "usual", "able"]);
  expect(labels(desktop, "gone", "able")).toEqual([
    "Project's computer, able",
    "usual",
    "able",
    "Unavailable computer",
  ]);
  expect(computerOptions(web, null, null, t)[2]).toEqual({
    value: "able",
    label: "able",
    detail: "Offline · Claude Code",
  });
});
