/*
 * Follows note settings and notes through the whole path: checking stored values, rating and
 * grouping notes, placing their cards and timing their windows. The helpers fill in neutral task
 * data, so a case names just what matters to it. The clock and the random source are passed in
 * wherever a result hangs on them.
 */
import { expect, test } from "vitest";
import {
  animationDelays,
  DEFAULT_LAYOUT,
  importance,
  layoutSettings,
  type NoteMeta,
  noteGroups,
  overlaps,
  workspaceLayout,
} from "./note-workspace.ts";

const screen = { x: 0, y: 0, width: 1920, height: 1040 };
/**
 * Months count from 0, so this is 2 March 2026 at nine, local time. The due dates below are chosen
 * around it.
 */
const monday = new Date(2026, 2, 2, 9);

const metaOf = (meta: Partial<NoteMeta> = {}): NoteMeta => ({
  ...{ title: null, projectId: null, projectName: null, areaId: null, areaName: null },
  ...{ status: "todo", dueDate: null, plannedDate: null, priority: "none", ...meta },
});
/**
 * Ids follow the argument order from 1, which is how the expected lists below refer to the notes.
 * A null stands for a note without task data.
 */
const notesOf = (...metas: (Partial<NoteMeta> | null)[]) =>
  metas.map((meta, index) => ({ id: index + 1, meta: meta && metaOf(meta) }));

test("only settings that are some are taken over", () => {
  // The region ends at 1.001, the very limit that validRegion allows. Widened to 0.6 it ends at
  // 1.1 and is dropped.
  const region = { x: 0.5, y: 0, width: 0.501, height: 1 };
  // Wrong values are mixed with good ones, to show that one bad field costs just itself. The key
  // of 181 characters is one over the limit, and the extra name and presets must not come through.
  const stored = {
    ...{ size: "huge", animation: "none", emphasis: "yes", group: "project", presets: [] },
    regions: { a: { ...region, name: "A" }, b: { ...region, width: 0.6 }, ["c".repeat(181)]: region },
    fills: { a: { corner: "auto", axis: "vertical" }, b: { corner: "middle", axis: "vertical" } },
  };
  expect(layoutSettings(stored)).toEqual({
    ...DEFAULT_LAYOUT,
    ...{ animation: "none", group: "project" },
    ...{ regions: { a: region }, fills: { a: { corner: "auto", axis: "vertical" } } },
  });
  expect(layoutSettings([1])).toEqual(DEFAULT_LAYOUT);
});

test("a note stands out when its task is urgent or due", () => {
  // A due date outweighs a low priority, and a high one outweighs the backlog. Being done
  // outweighs even an urgent priority.
  const expected = {
    strong: [
      { dueDate: "2026-03-01T10:00", priority: "low" },
      { priority: "high", status: "backlog" },
      { plannedDate: "2026-03-02" },
    ],
    normal: [{}, { dueDate: "2026-03-03", priority: "medium" }],
    quiet: [{ status: "backlog" }, { priority: "low" }, { status: "done", priority: "urgent" }],
  };
  for (const [level, metas] of Object.entries(expected)) {
    expect(metas.map((meta) => importance(metaOf(meta), monday))).toEqual(metas.map(() => level));
  }
  expect(importance(null)).toBe("quiet");
});

test("notes are grouped by what their tasks have in common", () => {
  // With Monday as today, the 9th is the last day of the next seven and the 10th the first one
  // after. The ids of the projects sort against their names, which shows that names decide the
  // order.
  const notes = notesOf(
    { status: "review", priority: "high", dueDate: "2026-03-10", projectId: "z", projectName: "Alpha" },
    { status: "progress", priority: "low", dueDate: "2026-03-09", projectId: "a", projectName: "Beta" },
    null,
    { status: "todo", priority: "urgent", dueDate: "2026-03-01T08:00", areaId: "w", areaName: "Work" },
  );
  const grouped = (settings: Partial<typeof DEFAULT_LAYOUT>) =>
    noteGroups(notes, { ...DEFAULT_LAYOUT, ...settings }, monday).map(({ name, notes: some }) => [
      name,
      ...some.map(({ id }) => id),
    ]);
  expect(grouped({ group: "none", order: "deadline" })).toEqual([["All notes", 4, 2, 1, 3]]);
  // Notes 4 and 1 are the strong ones, and urgent ranks above high. Note 2 follows with its low
  // priority, then note 3 with none.
  expect(grouped({ group: "none", order: "relevance" })).toEqual([["All notes", 4, 1, 2, 3]]);
  // Note 1 is in review but has a high priority, and standing out is tested before the status.
  expect(grouped({ group: "focus" })).toEqual([
    ["Focus", 1, 4],
    ["In progress", 2],
    ["Later", 3],
  ]);
  expect(grouped({ group: "status" })).toEqual([
    ["To do", 3, 4],
    ["In progress", 2],
    ["In review", 1],
  ]);
  expect(grouped({ group: "deadline" })).toEqual([
    ["Overdue", 4],
    ["Next 7 days", 2],
    ["Later", 1],
    ["No deadline", 3],
  ]);
  expect(grouped({ group: "priority" })).toEqual([
    ["Urgent", 4],
    ["High priority", 1],
    ["Low priority", 2],
    ["No priority", 3],
  ]);
  expect(grouped({ group: "project" })).toEqual([
    ["Alpha", 1],
    ["Beta", 2],
    ["No project", 3, 4],
  ]);
  expect(grouped({ group: "area" })).toEqual([
    ["Inbox", 1, 2, 3],
    ["Work", 4],
  ]);
});

test("each group gets a space in proportion, and cards never overlap", () => {
  const notes = notesOf(
    ...["A", "A", "A", "B"].map((projectName) => ({ projectId: projectName, projectName })),
  );
  const settings = { ...DEFAULT_LAYOUT, group: "project" as const };
  const widths = (changes: object) =>
    workspaceLayout(screen, notes, { ...settings, ...changes })?.groups.map(({ name, width }) => [
      name,
      Math.round(width * screen.width),
    ]);
  // Three of the four notes are in A, so the first cut tried is at 0.75 * 1920 = 1440, and both
  // sides take their cards.
  expect(widths({})).toEqual([
    ["A", 1440],
    ["B", 480],
  ]);
  // Strips share the width equally, however many notes a group has.
  expect(widths({ arrangement: "columns" })).toEqual([
    ["A", 960],
    ["B", 960],
  ]);
  // A space that the user drew holds, unless it lies over another one.
  const left = { x: 0, y: 0, width: 0.5, height: 1 };
  expect(widths({ regions: { "project:A": left } })?.[0]).toEqual(["A", 960]);
  // B is drawn over pixels 0 to 960 while A keeps its computed 0 to 1440. The two collide, so
  // there is no plan at all.
  expect(widths({ regions: { "project:B": left } })).toBeUndefined();

  // Too many groups for spaces of their own, and too many notes for the screen.
  const many = (count: number) =>
    notesOf(...Array.from({ length: count }, (_, index) => ({ projectId: `${index}` })));
  // Eleven groups are one more than the search accepts, so the notes share one grid. The screen
  // holds 24 medium cards, so 25 fit in neither way.
  expect(workspaceLayout(screen, many(11), settings)).toMatchObject({ compact: true, groups: [] });
  expect(workspaceLayout(screen, many(25), settings)).toBeNull();
  expect(workspaceLayout(screen, [], settings)).toEqual({ groups: [], placements: [], compact: false });

  for (const count of [2, 5, 9, 10, 17]) {
    for (const arrangement of ["grid", "columns", "rows"] as const) {
      // Squares modulo 7 give just 0, 1, 2 and 4, so the notes fall into at most four groups of
      // uneven size, mixed in the input.
      const mixed = notesOf(
        ...Array.from({ length: count }, (_, index) => ({ projectId: `${(index * index) % 7}` })),
      );
      const plan = workspaceLayout(screen, mixed, { ...settings, arrangement })!;
      const cards = plan.placements.map(({ bounds }) => bounds);
      expect(new Set(plan.placements.map(({ note }) => note.id)).size).toBe(count);
      expect(
        cards.filter((card, index) => cards.slice(0, index).some((other) => overlaps(card, other))),
      ).toEqual([]);
    }
  }
});

test("a wave starts one window after the other, all within 180 ms", () => {
  // Twelve windows are eleven steps apart: 180 / 11 is about 16.4 ms, rounded after multiplying,
  // which gives 0, 16, 33 and at last 180.
  const row = Array.from({ length: 12 }, (_, index) => ({ x: 0, y: index * 90 }));
  expect(animationDelays(row, "cascade").slice(0, 3)).toEqual([0, 16, 33]);
  expect(animationDelays(row, "cascade").at(-1)).toBe(180);
  const corners = [
    { x: 0, y: 0 },
    { x: 700, y: 10 },
    { x: 300, y: 300 },
  ];
  // The results are in the order of the corners, not of the wave: the window at x 700 starts
  // first, so the 0 stands second.
  expect(animationDelays(corners, "right")).toEqual([64, 0, 32]);
  expect(animationDelays(corners, "diagonal")).toEqual([0, 64, 32]);
  expect(animationDelays(corners, "center")).toEqual([32, 64, 0]);
  // With 0 drawn each time, the order 0, 1, 2 becomes 2, 1, 0 and then 1, 2, 0.
  expect(animationDelays(corners, "shuffle", () => 0)).toEqual([64, 0, 32]);
  expect(animationDelays(corners, "together")).toEqual([0, 0, 0]);
});
