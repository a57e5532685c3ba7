import { expect, test } from "vitest";
import type { AreaCandidate, FolderCandidate } from "../../server/domain/found-work.ts";
import { createTranslator } from "../../server/domain/translate.ts";
import { type Choices, importPlan, suggestedChoices } from "./import-choices.ts";
import { ageText } from "./import-rows.tsx";

const folder = (path: string, more: Partial<FolderCandidate> = {}): FolderCandidate => ({
  folder: path,
  name: path.split("/").at(-1)!,
  sources: [],
  used: {},
  touched: 0,
  projectId: null,
  joins: null,
  suggested: true,
  problem: null,
  repo: null,
  area: null,
  holds: 0,
  copyOf: null,
  ...more,
});
const box = (path: string, more: Partial<AreaCandidate> = {}): AreaCandidate => ({
  folder: path,
  name: path.slice(1),
  areaId: null,
  joins: null,
  asProject: null,
  problem: null,
  suggested: true,
  ...more,
});

const found = {
  areas: [box("/acme"), box("/lab", { joins: { id: "work", name: "Work", how: "name" } })],
  projects: [
    folder("/acme/api", { area: "/acme", used: { claude: 2, codex: 2 } }),
    folder("/acme/web", { area: "/acme", used: { claude: 1, codex: 2 } }),
    folder("/lab/one", { area: "/lab", used: { codex: 0 } }),
    folder("/shop", { joins: { id: "shop", name: "Shop" } }),
    folder("/used", { projectId: "used" }),
  ],
};
const plan = (change: Partial<Choices> = {}) => importPlan(found, { ...suggestedChoices(found), ...change });

test("folders of repositories become areas with their projects, and an area is asked for only where one is missing", () => {
  const all = plan();
  expect(all.counts).toEqual({ area: 1, workspace: 1, project: 4 });
  expect(all.needsArea).toBe(false);
  expect(all.areas.map(({ folder, areaId }) => [folder, areaId])).toEqual([
    ["/acme", null],
    ["/lab", "work"],
  ]);
  expect(all.projects.map(({ folder, area, projectId, agent }) => [folder, area, projectId, agent])).toEqual([
    ["/acme/api", "/acme", null, "claude"],
    ["/acme/web", "/acme", null, "codex"],
    ["/lab/one", "/lab", null, "codex"],
    ["/shop", null, "shop", null],
  ]);

  expect(plan({ own: new Set(["/shop"]) }).needsArea).toBe(true);
  expect(plan({ areas: new Set(["/acme"]) }).needsArea).toBe(true);
  const whole = plan({ as: { "/acme": "one" }, areaNames: { "/acme": " Acme Ltd " } });
  expect(whole.counts).toEqual({ area: 0, workspace: 1, project: 3 });
  expect(whole.needsArea).toBe(true);
  expect(whole.visible.map(({ folder }) => folder)).not.toContain("/acme/api");
  expect(whole.projects.at(-1)).toMatchObject({ folder: "/acme", name: "Acme Ltd", area: null });
});

test("the age of a folder's last use goes by the calendar", () => {
  const age = (days: number) =>
    ageText(new Date(2026, 5, 15 - days, 23).getTime(), "2026-06-15", createTranslator("en"));
  expect([1, 2, 30, 31, 100, 350].map(age)).toEqual([
    "yesterday",
    "2 days ago",
    "30 days ago",
    "1 month ago",
    "3 months ago",
    "over a year ago",
  ]);
});
