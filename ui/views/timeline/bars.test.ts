import { expect, test } from "vitest";
import { taskOf } from "../../../server/domain/records.testing.ts";
import { createTranslator } from "../../../server/domain/translate.ts";
import { atEdge, dueFlag } from "./bars.ts";
import { scaleOf } from "./scale.ts";

test("words that the view's edge would cut stay while there is room for them, and else go", () => {
  const fates = [50, 100, 130, 180, 200].map((edge) =>
    atEdge(edge, { words: { left: 100, width: 100 }, needed: 60 }),
  );
  expect(fates).toEqual([null, null, "stays", "goes", null]);
});

test("only an open task is overdue", () => {
  const scale = scaleOf("2026-03-02", 32, "2026-03-10T09:00:00");
  const flag = (status: "todo" | "done") =>
    dueFlag(taskOf(1, { status, dueDate: "2026-03-05" }), 4, scale, createTranslator("en")).title;
  expect([flag("todo"), flag("done")]).toEqual(["Overdue, was due Thu, 5 Mar", "Due Thu, 5 Mar"]);
});
