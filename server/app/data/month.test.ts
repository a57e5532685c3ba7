import { expect, test } from "vitest";
import { taskOf } from "../../domain/records.testing.ts";
import { createTranslator } from "../../domain/translate.ts";
import { monthDays, monthLinks, monthOf, monthSummary, monthTasks } from "./month.ts";

test("a month is shown in whole weeks, five at least", () => {
  const shown = (month: string) => {
    const days = monthDays(month);
    return [days[0], days.at(-1), days.length];
  };
  expect(shown("2027-02")).toEqual(["2027-02-01", "2027-03-07", 35]);
  expect(shown("2026-08")).toEqual(["2026-07-27", "2026-09-06", 42]);
  expect(["2026-12", "2026-13", "2026-1", null].map(monthOf)).toEqual(["2026-12", null, null, null]);
  expect(monthLinks("2026-12", false)).toEqual({
    prev: "/calendar?m=2026-11",
    next: "/calendar?m=2027-01",
    month: "/calendar?m=2026-12",
    week: "/calendar/week?w=2026-12-01",
  });
});

test("one line says how the month's deadlines stand", () => {
  const tasks = [
    taskOf(1, { dueDate: "2026-02-27" }),
    taskOf(2, { dueDate: "2026-03-09" }),
    taskOf(3, { dueDate: "2026-03-31T10:00" }),
    taskOf(4, { dueDate: "2026-03-31", status: "done" }),
  ];
  const summary = (month: string, language: "en" | "pl" = "en") => {
    const { text, danger } = monthSummary(tasks, month, "2026-03-10", createTranslator(language));
    return danger ? `! ${text}` : text;
  };
  expect(summary("2026-01")).toBe("Nothing left open from January");
  expect(summary("2026-02")).toBe("! 1 overdue from February");
  expect(summary("2026-03")).toBe("1 deadline left this month");
  expect(summary("2026-04")).toBe("No deadlines in April");
  expect(summary("2026-03", "pl")).toBe("1 termin do końca miesiąca");
  expect(summary("2026-04", "pl")).toBe("Brak terminów na kwiecień");
});

test("the most pressing of the tasks without a date stand beside the month", () => {
  const many = Array.from({ length: 40 }, (_, index) =>
    taskOf(index + 1, { priority: index === 30 ? 1 : 0 }),
  );
  const closed = taskOf(50, { status: "done" });
  const dated = [
    taskOf(60, { plannedDate: "2026-03-01" }),
    taskOf(61, { dueDate: "2026-04-05T10:00" }),
    taskOf(62, { dueDate: "2026-04-06" }),
    taskOf(63, { dueDate: "2026-03-10", status: "canceled" }),
  ];
  const { tasks, undated, undatedCount } = monthTasks([...many, closed, ...dated], monthDays("2026-03"));
  expect(tasks.map(({ id }) => id)).toEqual([60, 61]);
  expect([undated.length, undated[0]!.id, undatedCount]).toEqual([15, 31, 40]);
});
