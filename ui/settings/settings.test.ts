import { expect, test } from "vitest";
import { settingsMenu } from "../../server/app/data/settings-menu.ts";
import { createTranslator } from "../../server/domain/translate.ts";
import { TOOLS } from "../../server/mcp/tools/index.ts";
import { sectionOf } from "./blocks.tsx";
import { copyContents } from "./data.tsx";
import { masked } from "./mcp.tsx";
import { TOOL_GROUPS } from "./mcp-tools.tsx";

const t = createTranslator("en");

test("a hash names its section, by older names too, and any other the first", () => {
  const section = (hash: string) => sectionOf(hash, settingsMenu({ account: false, desktop: true }, t));
  expect(["#connect", "#planning", "#devices", "#nowhere", ""].map(section)).toEqual([
    "mcp",
    "planning",
    "computers",
    "account",
    "account",
  ]);
});

test("what a plan holds is told by what there is of it", () => {
  const contents = (tasks: number, projects: number, events: number) =>
    copyContents({ areas: 5, tasks, projects, events }, t);
  expect(contents(2, 1, 4)).toBe("2 tasks, 1 project and 4 activities");
  expect(contents(3, 1, 0)).toBe("3 tasks and 1 project");
  expect(contents(0, 0, 1)).toBe("1 activity");
  expect(contents(0, 0, 0)).toBe("5 areas");
});

test("every tool of the MCP server is listed", () => {
  const listed = TOOL_GROUPS.flatMap(({ tools }) => tools);
  expect(listed.sort()).toEqual(TOOLS.map(({ name }) => name).sort());
});

test("a covered token is as long as any other", () => {
  expect(masked(`tn_ab${"c".repeat(37)}wxyz`)).toBe("tn_ab••••••••••••••••wxyz");
});
