import { expect, test } from "vitest";
import {
  agentOf,
  canRun,
  deviceOnline,
  NO_AGENT_TOOLS,
  repoLink,
  SUGGESTED_TOPICS,
  surfaceOf,
  taskHref,
  topicOrder,
} from "./labels.ts";
import type { Device } from "./types.ts";

test("a task's own agent goes before its project's, and the user's own work has none", () => {
  expect(agentOf({ agent: "human" }, "codex")).toBe(null);
  expect(agentOf({ agent: "claude" }, "codex")).toBe("claude");
  expect(agentOf({ agent: null }, "codex")).toBe("codex");
  expect(agentOf({ agent: null })).toBe("claude");
});

test("a session runs where its agent is installed", () => {
  const cli = { ...NO_AGENT_TOOLS, cli: { version: "1.0.0" } };
  const app = { ...NO_AGENT_TOOLS, app: { version: null } };
  const surfaces = ["terminal", "desktop", "cloud"] as const;
  expect(surfaces.filter((surface) => canRun(null, surface))).toEqual(["terminal"]);
  expect(surfaces.filter((surface) => canRun(cli, surface))).toEqual(["terminal", "cloud"]);
  expect(surfaces.filter((surface) => canRun(app, surface))).toEqual(["desktop"]);
  expect([surfaceOf(null, app), surfaceOf(null, { ...cli, ...app, cli: cli.cli }), surfaceOf(null)]).toEqual([
    "desktop",
    "terminal",
    "terminal",
  ]);
  expect(surfaceOf("cloud", app)).toBe("cloud");
});

test("a computer is online for two minutes after it was last seen", () => {
  const now = Date.parse("2026-03-05T10:00:00Z");
  const seen = (lastSeenAt: string | null, revokedAt: string | null = null) =>
    deviceOnline({ lastSeenAt, revokedAt } as Device, now);
  expect(seen("2026-03-05T09:58:00.001Z")).toBe(true);
  expect(seen("2026-03-05T09:58:00Z")).toBe(false);
  expect(seen("2026-03-05T10:05:00Z")).toBe(true);
  expect(seen("2026-03-05T10:00:00Z", "2026-03-05T09:00:00Z")).toBe(false);
  expect([seen(null), seen("yesterday")]).toEqual([false, false]);
});

test("a repository links to its page, on GitHub to the folder inside it", () => {
  expect(repoLink("github.com/me/site#web/my app")).toEqual({
    label: "github.com/me/site",
    url: "https://github.com/me/site/tree/HEAD/web/my%20app",
  });
  expect(repoLink("git.example.com/site#web")?.url).toBe("https://git.example.com/site");
  for (const identity of [null, "github.com", "github.com/Me/site", "github.com/me/", "a b/c"]) {
    expect(repoLink(identity)).toBe(null);
  }
});

test("a task opens in its project, else in its area, else in the inbox", () => {
  const task = { key: "HOM-1", areaId: "home", projectId: "flat" };
  expect(taskHref(task)).toBe("/project/flat?task=HOM-1");
  expect(taskHref({ ...task, projectId: null })).toBe("/area/home?task=HOM-1");
  expect(taskHref({ ...task, projectId: null, areaId: null })).toBe("/inbox?task=HOM-1");
});

test("suggested topics come first, in their order", () => {
  const suggested = SUGGESTED_TOPICS.map(({ name }) => name.toLowerCase());
  const topics = ["Zoo", "apples", ...suggested.toReversed()];
  expect(topics.sort(topicOrder)).toEqual([...suggested, "apples", "Zoo"]);
  expect(topicOrder("Résumé", "resume")).toBe(0);
});
