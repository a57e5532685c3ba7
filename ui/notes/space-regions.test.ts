import { expect, test } from "vitest";
import {
  layoutSettings,
  type NoteMeta,
  normalRegion,
  pixelRegion,
  workspaceLayout,
} from "../../server/domain/note-workspace.ts";
import type { NoteRegion } from "../../server/domain/types.ts";
import {
  clamped,
  dragged,
  drawnGroups,
  type Edge,
  isSound,
  previewSpaces,
  withSpace,
} from "./space-regions.ts";
import type { NoteScreen } from "./workspace.ts";

const region = (x: number, y: number, width: number, height: number): NoteRegion => ({ x, y, width, height });
const group = (key: string, place: NoteRegion, count = 1) => ({ key, name: key, count, ...place });

const groups = [
  group("left", region(0, 0, 0.5, 0.5)),
  group("right", region(0.5, 0, 0.5, 0.5)),
  group("below", region(0, 0.5, 0.5, 0.5)),
  group("corner", region(0.5, 0.5, 0.5, 0.5)),
];

test("spaces beside a resized one follow its edge, and none follows one that moves", () => {
  const { left, right, below, corner } = withSpace(groups, "left", region(0, 0, 0.6, 0.4));
  expect([left, right]).toEqual([region(0, 0, 0.6, 0.4), region(0.6, 0, 0.4, 0.5)]);
  expect([below, corner]).toEqual([region(0, 0.4, 0.5, 0.6), region(0.5, 0.5, 0.5, 0.5)]);
  expect(withSpace(groups, "right", region(0.75, 0, 0.25, 0.5)).left).toEqual(region(0, 0, 0.75, 0.5));
  expect(withSpace(groups, "left", region(0.1, 0, 0.5, 0.5))).toMatchObject({
    right: region(0.5, 0, 0.5, 0.5),
    below: region(0, 0.5, 0.5, 0.5),
  });
});

test("spaces that were resized many times still share their edges", () => {
  const area = { x: 0, y: 0, width: 1366, height: 728 };
  const screen = {
    ...area,
    settings: layoutSettings({}),
    groups: [
      group("left", region(0, 0, 0.3, 1)),
      group("middle", region(0.3, 0, 0.4, 1)),
      group("right", region(0.7, 0, 0.3, 1)),
    ],
  } as unknown as NoteScreen;
  for (let width = 0.3; width < 0.5; width += 0.013) {
    const regions = withSpace(drawnGroups(screen), "left", region(0, 0, width, 1));
    screen.settings.regions = regions;
    // What the desktop answers.
    for (const one of screen.groups)
      Object.assign(one, normalRegion(area, pixelRegion(area, regions[one.key]!)));
  }
  const { right } = withSpace(drawnGroups(screen), "middle", region(0.5, 0, 0.1, 1));
  expect(right!.x).toBeCloseTo(0.6);
});

test("a dragged side stops at the screen's edge and at the smallest size", () => {
  const least = { width: 0.25, height: 0.25 };
  const from = region(0.25, 0.25, 0.5, 0.5);
  const cases: [edge: Edge | null, across: number, down: number, to: NoteRegion][] = [
    [null, 0.5, -1, region(0.5, 0, 0.5, 0.5)],
    ["e", 1, 1, region(0.25, 0.25, 0.75, 0.5)],
    ["w", 1, 1, region(0.5, 0.25, 0.25, 0.5)],
    ["nw", -1, -0.125, region(0, 0.125, 0.75, 0.625)],
    ["se", -1, -1, region(0.25, 0.25, 0.25, 0.25)],
  ];
  for (const [edge, across, down, to] of cases) {
    expect(dragged(from, edge, across, down, least)).toEqual(to);
  }
  expect(clamped(region(0.5, 0.5, 1.5, 0), least)).toEqual(region(0, 0.5, 1, 0.25));
});

test("the desktop takes every space that the editor calls sound, also beside another one", () => {
  const settings = layoutSettings({ group: "project" });
  const noteOf = (id: number, projectId: string) => ({
    id,
    meta: { projectId, projectName: projectId } as NoteMeta,
  });
  const notes = [noteOf(1, "left"), noteOf(2, "right")];
  for (const width of [1366, 1707, 1920]) {
    const area = { x: -width, y: 40, width, height: 1040 };
    const groups = [
      group("project:left", region(0, 0, 0.4, 1)),
      group("project:right", region(0.4, 0, 0.5, 1)),
    ];
    const screen = { width, height: 1040, settings, groups } as unknown as NoteScreen;
    // As a hand draws it, on a canvas of half the size.
    for (let x = 0.395; x < 0.405; x += 0.3 / width) {
      const regions = withSpace(groups, "project:right", region(x, 0, 0.5, 1));
      const isTaken = workspaceLayout(area, notes, { ...settings, regions }) !== null;
      expect(previewSpaces(screen, regions).every(isSound), `${x} of ${width}`).toBe(isTaken);
      if (Math.abs(x - 0.4) * width < 1) expect(isTaken).toBe(true);
    }
  }
});

test("a space is sound while its cards fit and no other lies over it", () => {
  const screen = {
    ...{ width: 1920, height: 1040, settings: layoutSettings({}) },
    groups: [group("left", region(0, 0, 0.5, 1), 3), group("right", region(0.5, 0, 0.5, 1))],
  } as unknown as NoteScreen;
  const sound = (left: NoteRegion) =>
    previewSpaces(screen, withSpace(screen.groups, "left", left)).map(isSound);
  expect(sound(region(0, 0, 0.5, 1))).toEqual([true, true]);
  expect(sound(region(0.1, 0, 0.5, 1))).toEqual([false, false]);
  expect(sound(region(0, 0, 0.1, 1))).toEqual([false, true]);
});
