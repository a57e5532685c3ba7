import { existsSync } from "node:fs";
import { expect, test } from "vitest";
import { settingsMenu } from "../../server/app/data/settings-menu.ts";
import { createTranslator } from "../../server/domain/translate.ts";
import { PAGES } from "./pages.ts";

test("every page that the frame leads to is there", () => {
  const sections = settingsMenu({ account: false, desktop: true }, createTranslator("en")).flatMap(
    ({ pages }) => pages,
  );
  const isThere = (href: string) =>
    existsSync(`server/app/(planner)${href}/page.tsx`) ||
    sections.some(({ id }) => href === `/settings/${id}`);
  expect(Object.keys(PAGES).filter((href) => !isThere(href))).toEqual([]);
});
