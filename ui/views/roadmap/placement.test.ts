import { expect, test } from "vitest";
import { projectOf } from "../../../server/domain/records.testing.ts";
import { createTranslator } from "../../../server/domain/translate.ts";
import type { Project } from "../../../server/domain/types.ts";
import { noteOf, placeProjects, progressOf } from "./placement.ts";

const t = createTranslator("en");
const axis = { from: "2026-03-02", days: 98, now: "2026-03-18T10:00:00" };

/** A project's span and what the roadmap says about it. */
function placed(dates: Partial<Project>, stats = { done: 0, total: 0, started: false }) {
  const projects = [projectOf("first"), projectOf("own", dates)];
  const [, own] = placeProjects({ areas: [], projects }, { own: stats }, axis);
  const { span } = own!;
  return {
    span: span && [span.start, span.end],
    note: noteOf(own!, 98, t)?.text,
    words: progressOf(own!, t),
  };
}

test.each<[string, Partial<Project>, [number, number] | null, string?]>([
  ["both dates", { startDate: "2026-03-04", targetDate: "2026-03-31" }, [2, 30]],
  ["only a target begins today", { targetDate: "2026-04-10" }, [16, 40]],
  ["only a target in the past is one day long", { targetDate: "2026-03-10" }, [8, 9]],
  ["a target before the axis", { targetDate: "2026-03-01" }, [-1, 0], "‹ 1 Mar"],
  ["only a start runs to the end", { startDate: "2026-03-04" }, [2, 98]],
  ["a start after the axis", { startDate: "2026-06-08" }, [98, 99], "8 Jun ›"],
  ["no dates", {}, null, "No dates yet"],
])("%s", (_, dates, span, note) => {
  expect(placed(dates)).toMatchObject({ span, note });
});

test("a project says when it starts until it has, then how much is done", () => {
  const ahead = { startDate: "2026-03-19" };
  const words = [
    placed(ahead),
    placed({ ...ahead, afterProjectId: "first" }),
    placed({ ...ahead, afterProjectId: "gone" }),
    placed(ahead, { done: 0, total: 2, started: true }),
    placed({ startDate: "2026-03-18", afterProjectId: "first" }, { done: 3, total: 8, started: false }),
    placed({}, { done: 1, total: 1, started: true }),
    placed({}),
  ].map((own) => own.words);
  expect(words).toEqual([
    "Starts 19 Mar",
    "Starts after first",
    "Starts 19 Mar",
    "0 of 2 tasks",
    "3 of 8 tasks",
    "1 of 1 task",
    "No tasks yet",
  ]);
});
