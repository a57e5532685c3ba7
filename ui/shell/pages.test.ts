import { existsSync } from "node:fs";
import { expect, test } from "vitest";
import { settingsMenu } from "../../server/app/data/settings-menu.ts";
import { createTranslator } from "../../server/domain/translate.ts";
import { hasPage, PAGES } from "./pages.ts";

test("the frame leads to a page as soon as it is there, and to no other", () => {
  const sections = settingsMenu(createTranslator("en")).flatMap(({ pages }) => pages);
  const built = (href: string) =>
    existsSync(`server/app/(planner)${href}/page.tsx`) ||
    sections.some(({ id }) => href === `/settings/${id}`);
  for (const href of Object.keys(PAGES)) expect(hasPage(href), `${href}: see COMING`).toBe(built(href));
});
