import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import {
  AGENTS,
  agentOf,
  canRun,
  codexEnvProblem,
  extrasOf,
  loginOf,
  NO_AGENT_TOOLS,
  SURFACES,
  surfaceOf,
} from "./agents.ts";

test("lint knows every agent by name", () => {
  const rule = readFileSync(join(import.meta.dirname, "../../tools/agent-names.grit"), "utf8");
  expect(rule).toContain(`(?:${AGENTS.join("|")})`);
});

test("a task's own agent goes before its project's, and the user's own work has none", () => {
  expect(agentOf({ agent: "human" }, "codex")).toBe(null);
  expect(agentOf({ agent: "claude" }, "codex")).toBe("claude");
  expect(agentOf({ agent: null }, "codex")).toBe("codex");
  expect(agentOf({ agent: null })).toBe("claude");
});

test("a session runs where its agent is installed", () => {
  const cli = { ...NO_AGENT_TOOLS, cli: { version: "1.0.0" } };
  const app = { ...NO_AGENT_TOOLS, app: { version: null } };
  expect(SURFACES.filter((surface) => canRun(null, surface))).toEqual(["terminal"]);
  expect(SURFACES.filter((surface) => canRun(cli, surface))).toEqual(["terminal", "cloud"]);
  expect(SURFACES.filter((surface) => canRun(app, surface))).toEqual(["desktop"]);
  const cloudless = { ...cli, cli: { version: "1.0.0", cloud: false as const } };
  expect(SURFACES.filter((surface) => canRun(cloudless, surface))).toEqual(["terminal"]);
  expect([surfaceOf(null, app), surfaceOf(null, { ...cli, ...app, cli: cli.cli }), surfaceOf(null)]).toEqual([
    "desktop",
    "terminal",
    "terminal",
  ]);
  expect(surfaceOf("cloud", app)).toBe("cloud");
});

const AT = "2026-03-05T10:00:00.000Z";

test("sign-in states and extras have a fixed shape", () => {
  expect(loginOf(undefined)).toEqual({ state: "unknown" });
  expect(loginOf({ state: "in", method: "a/b", plan: " Max 20x " })).toEqual({
    state: "in",
    plan: "max 20x",
  });

  const names = Array.from({ length: 20 }, (_, i) => `server-${i}`);
  const extras = extrasOf({
    mcp: ["a b", ...names],
    skills: 12_500,
    hooks: ["Stop", "x1"],
    account: ["Mail"],
  })!;
  expect(extras).toEqual({ mcp: names.slice(0, 12), plugins: [], skills: 9999, hooks: ["Stop"] });
  expect(extrasOf({ mcp: names, skills: 2.5 }, 3)).toMatchObject({ mcp: names.slice(0, 3), skills: 0 });
  expect(extrasOf({ account: ["My mail", "a/b"], accountAt: AT })).toMatchObject({
    account: ["My mail"],
    accountAt: AT,
  });
  expect(extrasOf([])).toBeUndefined();
});

test("a cloud environment has a plain name", () => {
  const accepted = (text: string) => codexEnvProblem(text) === null;
  const good = ["my_env2", "org/repo: main", "a".repeat(100)];
  const bad = ["_env", "café", "a#b", "a".repeat(101), "", "env\n"];
  expect([...good, ...bad].filter(accepted)).toEqual(good);
});
