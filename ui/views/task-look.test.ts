import { expect, test } from "vitest";
import { isOverdue } from "./task-look.ts";

test("a deadline is missed when its time, or without one its day, is over", () => {
  const now = "2026-03-05T14:30";
  expect(isOverdue("2026-03-05T14:29", now)).toBe(true);
  expect(isOverdue("2026-03-05T14:30", now)).toBe(false);
  expect(isOverdue("2026-03-05", now)).toBe(false);
  expect(isOverdue("2026-03-04", now)).toBe(true);
});
