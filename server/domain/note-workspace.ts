/*
 * Checks stored note settings, sorts notes into groups and works out where their cards stand and
 * when their windows start to move. workspaceLayout joins the steps: it takes the groups from
 * noteGroups, cuts the screen with partition or strips, lets saved regions replace the computed
 * spaces and has noteLayout place the cards. A group's key links it to its saved entry in regions
 * and fills. Regions are fractions of the screen while cards are in pixels, and pixelRegion and
 * normalRegion convert between the two. No state is kept between calls; the clock and the random
 * source can be passed in.
 */
import { addDaysStr, toDateStr } from "./dates.ts";
import { recordOf } from "./json.ts";
import { noteCorner, noteLayout, noteMinimum, type Rectangle } from "./note-layout.ts";
import { byText } from "./text.ts";
import type { NoteRegion, NoteSettings } from "./types.ts";

// How the task notes of one screen are grouped, ordered and given their places, by what each tells of its task.

/** What a note tells of its task. Its priority is a word, such as "high". */
export type NoteMeta = Record<
  | "title"
  | "projectId"
  | "projectName"
  | "areaId"
  | "areaName"
  | "status"
  | "dueDate"
  | "plannedDate"
  | "priority",
  string | null
>;

/**
 * The layout needs no more than this; the generic functions hand back the caller's own, richer
 * note objects.
 */
type Note = { id: number; meta: NoteMeta | null };

type Group<One> = { key: string; name: string; notes: One[] };

/**
 * Both the runtime lists and, through the literal types, what isNoteChoice narrows to. A value
 * missing here is replaced by its default or, in a fill, drops the entry.
 */
const CHOICES = {
  size: ["xs", "small", "medium", "large"],
  group: ["none", "focus", "project", "area", "priority", "status", "deadline"],
  arrangement: ["grid", "columns", "rows"],
  order: ["manual", "relevance", "deadline"],
  animation: ["shuffle", "right", "diagonal", "together", "cascade", "center", "none"],
  corner: ["auto", "top-left", "top-right", "bottom-left", "bottom-right"],
  axis: ["horizontal", "vertical"],
} as const;

export const DEFAULT_LAYOUT: NoteSettings = {
  size: "medium",
  group: "none",
  arrangement: "grid",
  order: "manual",
  emphasis: true,
  animation: "shuffle",
  regions: {},
  fills: {},
};

export function isNoteChoice<Kind extends keyof typeof CHOICES>(
  kind: Kind,
  value: unknown,
): value is (typeof CHOICES)[Kind][number] {
  // The cast widens the list, since includes on a list of literals wouldn't accept an unknown
  // value.
  return (CHOICES[kind] as readonly unknown[]).includes(value);
}

/** The settings in a stored or sent value; the default stands for each that isn't one. */
export function layoutSettings(value: unknown): NoteSettings {
  const given = recordOf(value) ?? {};
  const { size, group, arrangement, order, emphasis, animation } = given;
  // Bounds what a stored map can bring in. The cut to 100 entries comes before the key check, so
  // entries with overlong keys use up places too.
  const entriesOf = (map: unknown) =>
    Object.entries(recordOf(map) ?? {})
      .slice(0, 100)
      .filter(([key]) => key.length <= 180);
  return {
    size: isNoteChoice("size", size) ? size : DEFAULT_LAYOUT.size,
    group: isNoteChoice("group", group) ? group : DEFAULT_LAYOUT.group,
    arrangement: isNoteChoice("arrangement", arrangement) ? arrangement : DEFAULT_LAYOUT.arrangement,
    order: isNoteChoice("order", order) ? order : DEFAULT_LAYOUT.order,
    emphasis: typeof emphasis === "boolean" ? emphasis : DEFAULT_LAYOUT.emphasis,
    animation: isNoteChoice("animation", animation) ? animation : DEFAULT_LAYOUT.animation,
    regions: Object.fromEntries(
      entriesOf(given.regions).flatMap(([key, region]) => {
        if (!validRegion(region)) return [];
        const { x, y, width, height } = region;
        // Copies the four numbers alone, so that further fields of a stored region don't travel
        // on.
        return [[key, { x, y, width, height }]];
      }),
    ),
    fills: Object.fromEntries(
      entriesOf(given.fills).flatMap(([key, fill]) => {
        const { corner, axis } = recordOf(fill) ?? {};
        // A fill needs both a valid corner and a valid axis; with one of them wrong the whole
        // entry goes, and workspaceLayout picks both itself.
        return isNoteChoice("corner", corner) && isNoteChoice("axis", axis) ? [[key, { corner, axis }]] : [];
      }),
    ),
  };
}

/** A display's number as the shell of the desktop app gives it. */
export const DISPLAY_ID = /^-?\d{1,20}$/;

/** A task's own id may be given to another task once it is gone. */
export const refOf = ({ id, createdAt }: { id: number; createdAt: string }) => `${id}:${createdAt}`;

export function validRegion(value: unknown): value is NoteRegion {
  // The cast only allows the destructuring. Fields may still be undefined or of another type, and
  // Number.isFinite turns those away without converting them, so "1" fails as well.
  const { x, y, width, height } = (recordOf(value) ?? {}) as NoteRegion;
  return (
    [x, y, width, height].every(Number.isFinite) &&
    x >= 0 &&
    y >= 0 &&
    width > 0 &&
    height > 0 &&
    x + width <= 1.001 &&
    y + height <= 1.001
  );
}

/** As a fraction, 280 of 1366 pixels may be a hair less: that must not cost the last one. */
const wholePixels = (length: number) => Math.floor(length + 1e-6);

/**
 * Maps fractions onto a screen that may start below 0: x 0.5 on a screen at -1366 with a width of
 * 1366 gives -1366 + 683 = -683. Positions are rounded, while lengths are cut down to whole
 * pixels.
 */
export const pixelRegion = (area: Rectangle, region: NoteRegion): Rectangle => ({
  x: area.x + Math.round(region.x * area.width),
  y: area.y + Math.round(region.y * area.height),
  width: wholePixels(region.width * area.width),
  height: wholePixels(region.height * area.height),
});

/**
 * The way back from pixels to fractions, without rounding. The area must have a width and height
 * above 0.
 */
export const normalRegion = (area: Rectangle, { x, y, width, height }: Rectangle): NoteRegion => ({
  x: (x - area.x) / area.width,
  y: (y - area.y) / area.height,
  width: width / area.width,
  height: height / area.height,
});

export function overlaps(one: Rectangle, other: Rectangle): boolean {
  // Two stretches meet when each starts before the other ends. The 0.001 is in the unit of the
  // caller: next to nothing in pixels, but almost 2 pixels of a 1920 wide screen when given
  // fractions.
  const meet = (from: number, length: number, otherFrom: number, otherLength: number) =>
    from < otherFrom + otherLength - 0.001 && otherFrom < from + length - 0.001;
  // Both axes must meet, so spaces that merely share an edge don't overlap.
  return meet(one.x, one.width, other.x, other.width) && meet(one.y, one.height, other.y, other.height);
}

/**
 * Whether two spaces of a screen, in its pixels, lie over each other. Drawn side by side by hand, they may do so by a
 * hair: their cards keep away from the edges.
 */
export const spacesOverlap = (area: Rectangle, one: Rectangle, other: Rectangle) =>
  overlaps(normalRegion(area, one), normalRegion(area, other));

/**
 * The order carries the meaning, as rankOf counts from the end: urgent 4, high 3, medium 2, low 1.
 * An unknown word has index -1, and (4 + 1) % 5 makes that 0.
 */
const PRIORITIES = ["urgent", "high", "medium", "low"];

/** 4 for "urgent", 0 for what is no priority. */
const rankOf = (priority: string | null | undefined) =>
  (PRIORITIES.length - PRIORITIES.indexOf(priority ?? "")) % (PRIORITIES.length + 1);

/** How much a note stands out among the others. */
export function importance(meta: NoteMeta | null, now = new Date()): "strong" | "normal" | "quiet" {
  // Comes first, so that a finished task stays quiet however urgent or overdue it is.
  if (!meta || meta.status === "done" || meta.status === "canceled") return "quiet";
  const { dueDate, plannedDate, priority, status } = meta;
  const today = toDateStr(now);
  // The first ten characters are the date without its time. Dates written year first compare
  // correctly as text, and a task due today already counts.
  const isDue = dueDate !== null && dueDate.slice(0, 10) <= today;
  // A rank of 3 or more means high or urgent. This is tested before the quiet cases, so a due task
  // with low priority is still strong.
  if (rankOf(priority) >= 3 || isDue || plannedDate === today) return "strong";
  return priority === "low" || status === "backlog" ? "quiet" : "normal";
}

/** The names of groups by their keys, in their order on the screen. */
const GROUPS = {
  focus: /* translated */ { focus: "Focus", progress: "In progress", later: "Later" },
  priority: /* translated */ {
    "priority:urgent": "Urgent",
    "priority:high": "High priority",
    "priority:medium": "Medium priority",
    "priority:low": "Low priority",
    "priority:none": "No priority",
  },
  status: /* translated */ {
    "status:backlog": "Backlog",
    "status:todo": "To do",
    "status:progress": "In progress",
    "status:review": "In review",
    "status:done": "Done",
    "status:canceled": "Canceled",
  },
  deadline: /* translated */ {
    overdue: "Overdue",
    today: "Today",
    week: "Next 7 days",
    later: "Later",
    "no-date": "No deadline",
  },
} satisfies Partial<Record<NoteSettings["group"], Record<string, string>>>;

/**
 * Gives the key and the shown name of the group a note belongs to; a note without task data gets a
 * group too. Saved regions and fills are looked up by these keys, so a changed key loses its saved
 * place.
 */
function groupOf(meta: NoteMeta | null, by: NoteSettings["group"], now: Date): { key: string; name: string } {
  switch (by) {
    case "none":
      return { key: "all", name: "All notes" };
    case "project":
      return { key: `project:${meta?.projectId || "none"}`, name: meta?.projectName || "No project" };
    case "area":
      return { key: `area:${meta?.areaId || "none"}`, name: meta?.areaName || "Inbox" };
    case "priority":
      // Rank 0 covers a missing, unknown or "none" priority, which all share one group.
      return named(by, `priority:${rankOf(meta?.priority) ? meta?.priority : "none"}`);
    case "status":
      return named(by, `status:${meta?.status || "todo"}`);
    case "focus":
      // Standing out wins over the status: a task in review with a high priority goes to the focus
      // group, not to the ones in progress.
      if (importance(meta, now) === "strong") return named(by, "focus");
      return named(by, meta?.status === "progress" || meta?.status === "review" ? "progress" : "later");
    case "deadline":
      return named(by, deadlineOf(meta?.dueDate ?? null, now));
  }
}

function named(by: keyof typeof GROUPS, key: string) {
  const names: Record<string, string> = GROUPS[by];
  // A key without a listed name is kept as it is, and noteGroups then puts its group last.
  return { key, name: names[key] ?? "To do" };
}

function deadlineOf(dueDate: string | null, now: Date): keyof typeof GROUPS.deadline {
  const today = toDateStr(now);
  const date = dueDate?.slice(0, 10);
  if (!date) return "no-date";
  if (date <= today) return date < today ? "overdue" : "today";
  // The seventh day still belongs to the week: seen from 2 March, the 9th is "week" and the 10th
  // is "later".
  return date <= addDaysStr(today, 7) ? "week" : "later";
}

/** The notes in their groups, both in the order in which they take their places. */
export function noteGroups<One extends Note>(
  notes: readonly One[],
  { group: by, order }: NoteSettings,
  now = new Date(),
): Group<One>[] {
  const groups = new Map<string, Group<One>>();
  for (const note of notes) {
    const { key, name } = groupOf(note.meta, by, now);
    const group = groups.get(key);
    if (group) group.notes.push(note);
    else groups.set(key, { key, name, notes: [note] });
  }

  // Stands in for a missing date and sorts as text after the dates of years before 9999, so notes
  // without a deadline come last.
  const dueOf = ({ meta }: Note) => meta?.dueDate || "9999";
  // The id settles equal dates, which keeps the order the same whatever order the notes came in.
  const sooner = (one: Note, other: Note) => byText(dueOf(one), dueOf(other)) || one.id - other.id;
  const strongOf = ({ meta }: Note) => Number(importance(meta, now) === "strong");
  // Compares strong before the rest, then the higher priority, then the earlier date. A later term
  // counts only when the ones before it give 0.
  const moreRelevant = (one: Note, other: Note) =>
    strongOf(other) - strongOf(one) ||
    rankOf(other.meta?.priority) - rankOf(one.meta?.priority) ||
    sooner(one, other);
  // In manual order the notes stay as they were passed in. The sort works on the arrays built
  // above, so the caller's list isn't changed.
  if (order !== "manual") {
    for (const group of groups.values()) group.notes.sort(order === "deadline" ? sooner : moreRelevant);
  }

  // These groupings have no fixed list to follow, so the shown names decide the order.
  if (by === "none" || by === "project" || by === "area") {
    return [...groups.values()].sort((one, other) => one.name.localeCompare(other.name));
  }
  const keys = Object.keys(GROUPS[by]);
  // Groups follow the order written in GROUPS; a key that isn't listed gets the place after the
  // last one.
  const placeOf = ({ key }: Group<One>) => (keys.includes(key) ? keys.indexOf(key) : keys.length);
  return [...groups.values()].sort((one, other) => placeOf(one) - placeOf(other));
}

/** Cuts a rectangle into one space for each group, with room in proportion to its notes; null when none is found. */
function partition(
  groups: readonly { notes: readonly unknown[] }[],
  rectangle: Rectangle,
  size: NoteSettings["size"],
): Rectangle[] | null {
  const least = noteMinimum(size);
  const countOf = (some: typeof groups) => some.reduce((sum, { notes }) => sum + notes.length, 0);
  // Groups that don't fit would be tried in every possible way.
  let tries = 500;

  function divide(some: typeof groups, space: Rectangle): Rectangle[] | null {
    // The count is shared by the whole recursion. Once it is used up, further calls fail at once
    // and the search ends without a result.
    if (tries === 0) return null;
    tries--;
    // A single group takes the whole space, provided that its cards can be read there.
    if (some.length === 1) return noteLayout(space, countOf(some), size) && [space];
    // The longer side is cut first, which keeps the spaces from getting narrow; the other side is
    // tried when that fails.
    const sides =
      space.width > space.height ? (["width", "height"] as const) : (["height", "width"] as const);
    for (const side of sides) {
      for (let split = 1; split < some.length; split++) {
        const before = some.slice(0, split);
        const ratio = countOf(before) / countOf(some);
        // The fair share is tried first, then the middle, then 8 percent of the side less or more,
        // as whole rows of cards may not fit the exact share.
        for (const fraction of [ratio, 0.5, ratio - 0.08, ratio + 0.08]) {
          const cut = Math.round(space[side] * fraction);
          // Each part must hold at least one card and the margin of 16 on both sides. For medium
          // cards that is 280 + 32 = 312 pixels of width.
          if (Math.min(cut, space[side] - cut) < least[side] + 32) continue;
          const first = divide(before, { ...space, [side]: cut });
          const start = side === "width" ? { x: space.x + cut } : { y: space.y + cut };
          const rest = first && divide(some.slice(split), { ...space, ...start, [side]: space[side] - cut });
          // Groups are split without being reordered, so the spaces come back in the order of the
          // groups. workspaceLayout pairs the two by index.
          if (rest) return [...first, ...rest];
        }
      }
    }
    return null;
  }

  return divide(groups, rectangle);
}

/** Equal strips side by side or stacked, one for each group. */
function strips(
  groups: readonly { notes: readonly unknown[] }[],
  area: Rectangle,
  { arrangement, size }: NoteSettings,
): Rectangle[] | null {
  const spaces = groups.map((_, index) => {
    // Rounds the shared edges rather than the lengths, so strips meet without a gap. Three over
    // 1040 pixels have edges at 0, 347, 693 and 1040, and heights of 347, 346 and 347.
    const at = (side: number, place: number) => Math.round((side * place) / groups.length);
    const from = (side: number) => at(side, index);
    const length = (side: number) => at(side, index + 1) - at(side, index);
    return arrangement === "columns"
      ? { ...area, x: area.x + from(area.width), width: length(area.width) }
      : { ...area, y: area.y + from(area.height), height: length(area.height) };
  });
  // One group that doesn't fit its strip rejects them all.
  const fit = groups.every(({ notes }, index) => noteLayout(spaces[index]!, notes.length, size, arrangement));
  return fit ? spaces : null;
}

export type WorkspacePlan<One> = {
  /**
   * Fractions of the work area, while the bounds of the placements below are pixels.
   */
  groups: (NoteRegion & { key: string; name: string; count: number })[];
  placements: { note: One; bounds: Rectangle }[];
  /** The groups have no spaces of their own: all notes stand in one grid. */
  compact: boolean;
};

/** A place for every note on a screen's work area, or null when they don't fit. */
export function workspaceLayout<One extends Note>(
  area: Rectangle,
  notes: readonly One[],
  settings: NoteSettings,
  now = new Date(),
): WorkspacePlan<One> | null {
  if (notes.length === 0) return { groups: [], placements: [], compact: false };
  const { size, arrangement, regions, fills } = settings;
  const groups = noteGroups(notes, settings, now);
  const place = (some: readonly One[], cells: Rectangle[]) =>
    some.map((note, index) => ({ note, bounds: cells[index]! }));

  // Spaces for more groups would be too small to be worth the search.
  const partitioned = () => (groups.length <= 10 ? partition(groups, area, size) : null);
  const computed = arrangement === "grid" ? partitioned() : strips(groups, area, settings);
  // Without spaces for the groups, one grid over the whole area takes all notes, still group after
  // group. Saved regions and fills play no part here.
  if (!computed) {
    const cells = noteLayout(area, notes.length, size);
    const ordered = groups.flatMap((group) => group.notes);
    return cells && { groups: [], placements: place(ordered, cells), compact: true };
  }

  // A saved region replaces just its own group's space; the others keep what was computed without
  // regard to it, so collisions are possible and checked next.
  const spaces = groups.map(({ key }, index) => {
    const saved = regions[key];
    return saved ? pixelRegion(area, saved) : computed[index]!;
  });
  if (
    spaces.some((space, index) => spaces.slice(0, index).some((other) => spacesOverlap(area, space, other)))
  ) {
    return null;
  }
  const placements = groups.map(({ key, notes: some }, index) => {
    const corner = noteCorner(area, spaces[index]!, fills[key]?.corner, groups.length);
    const axis = fills[key]?.axis ?? (arrangement === "columns" ? "vertical" : "horizontal");
    const cells = noteLayout(spaces[index]!, some.length, size, arrangement, corner, axis);
    // Cards are laid out anew because a saved region may be too small for its notes. A null here
    // makes the whole plan null, so no note is silently left out.
    return cells && place(some, cells);
  });
  if (placements.includes(null)) return null;
  return {
    groups: groups.map(({ key, name, notes: some }, index) => ({
      ...{ key, name, count: some.length },
      ...normalRegion(area, spaces[index]!),
    })),
    placements: placements.flatMap((some) => some ?? []),
    compact: false,
  };
}

/** When each of the windows starts to move, in milliseconds, by where their corners stand. */
export function animationDelays(
  corners: readonly { x: number; y: number }[],
  animation: NoteSettings["animation"],
  random = Math.random,
): number[] {
  // Up to six windows start 32 ms apart; more of them share 180 ms, so seven are 30 ms apart. The
  // lower bound of 1 avoids a division by zero for a single window.
  const pause = Math.min(32, 180 / Math.max(1, corners.length - 1));
  const delays = corners.map(() => 0);
  if (animation === "together" || animation === "none") return delays;
  // waveOrder lists window indexes by their turn, and the delays are written back by index, so the
  // result lines up with the corners passed in.
  waveOrder(corners, animation, random).forEach((corner, place) => {
    delays[corner] = Math.round(place * pause);
  });
  return delays;
}

function waveOrder(
  corners: readonly { x: number; y: number }[],
  animation: Exclude<NoteSettings["animation"], "together" | "none">,
  random: () => number,
): number[] {
  const order = corners.map((_, index) => index);
  // Later measures only break ties of the earlier ones. Corners equal in all of them keep their
  // input order, as the sort is stable.
  const sortBy = (...measures: ((corner: { x: number; y: number }) => number)[]) =>
    order.sort((one, other) => {
      const differences = measures.map((measure) => measure(corners[one]!) - measure(corners[other]!));
      return differences.find((difference) => difference !== 0) ?? 0;
    });
  switch (animation) {
    case "shuffle":
      for (let last = order.length - 1; last > 0; last--) {
        // Draws from the places up to and including the last open one, then moves on, so each
        // order is equally likely with an even random source. A draw must stay below 1 to remain
        // in range.
        const drawn = Math.floor(random() * (last + 1));
        [order[last], order[drawn]] = [order[drawn]!, order[last]!];
      }
      return order;
    case "right":
      return sortBy(
        ({ x }) => -x,
        ({ y }) => y,
      );
    case "diagonal":
      return sortBy(({ x, y }) => x + y);
    case "cascade":
      return sortBy(
        ({ y }) => y,
        ({ x }) => x,
      );
    case "center": {
      const mean = (side: "x" | "y") =>
        corners.reduce((sum, corner) => sum + corner[side], 0) / corners.length;
      const middle = { x: mean("x"), y: mean("y") };
      // Squared distances sort the same as real ones, so no root is needed. The middle is the mean
      // of the corners, not of the screen.
      return sortBy(({ x, y }) => (x - middle.x) ** 2 + (y - middle.y) ** 2);
    }
  }
}
