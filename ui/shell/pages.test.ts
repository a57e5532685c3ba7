import { existsSync } from "node:fs";
import { expect, test } from "vitest";
import { hasPage, PAGES } from "./pages.ts";

test("the frame leads to a page as soon as it is there, and to no other", () => {
  const built = (href: string) => existsSync(`server/app/(planner)${href}/page.tsx`);
  for (const href of Object.keys(PAGES)) expect(hasPage(href), `${href}: see COMING`).toBe(built(href));
});
