/*
 * Checks the cleaning of typed text, the forms accepted for environments, links and versions, and
 * the rules for area pictures. Text cases compare a raw value with its folded and cut form. The
 * form checks run as one table of accepted and refused texts, and the pictures are built in memory
 * from nothing but a header.
 */
import { expect, test } from "vitest";
import {
  appVersionOk,
  areaPictureOf,
  areaPictureProblem,
  byTopic,
  cleanDeviceName,
  cleanDoneWhen,
  cleanPreference,
  codexEnvProblem,
  preferenceOf,
  SESSION_URL,
} from "./cleaners.ts";

test("names, items and preferences are folded and cut", () => {
  expect(cleanDeviceName("  Desk\n\ntop ")).toBe("Desk top");
  expect(cleanDeviceName("a".repeat(100))).toHaveLength(80);
  expect(cleanDoneWhen(["Tests pass", "  Tests \t pass ", ""])).toEqual(["Tests pass"]);
  expect(cleanDoneWhen(Array.from({ length: 60 }, (_, i) => `item ${i}`))).toHaveLength(50);
  // The items differ only in their 401st letter, so the cut makes them equal and one remains.
  // Removing duplicates before cutting would leave two.
  expect(cleanDoneWhen([`${"a".repeat(400)}b`, `${"a".repeat(400)}c`])).toEqual(["a".repeat(400)]);
  // The space after the 499th letter must not survive as a trailing blank.
  expect(cleanPreference(`${"a".repeat(499)} ${"b".repeat(100)}`)).toBe("a".repeat(499));
});

test("a preference row without a topic or a text is none", () => {
  // "Agent" with a capital isn't the exact value "agent", so the source falls back to "you", and a
  // null time becomes empty text.
  const row = { id: "7", topic: " Food ", text: "No\nmeetings at noon", source: "Agent", updated_at: null };
  expect(preferenceOf(row)).toEqual({
    id: 7,
    topic: "Food",
    text: "No meetings at noon",
    source: "you",
    updatedAt: "",
  });
  expect(preferenceOf({ ...row, topic: "  " })).toBeNull();
  expect(preferenceOf({ ...row, text: 5 })).toBeNull();

  const order = [
    ["Food", 1],
    ["Writing tasks", 4],
    ["Agents and sessions", 3],
    ["writing tasks", 2],
  ] as const;
  // The two spellings of "writing tasks" tie as topics, so their ids decide: 2 comes before 4.
  const sorted = order.map(([topic, id]) => preferenceOf({ ...row, topic, id })!).sort(byTopic);
  expect(sorted.map(({ id }) => id)).toEqual([2, 4, 3, 1]);
});

test("environments, links and versions are accepted by their form", () => {
  // Many refused texts sit one step past a limit. The long version has 41 characters: its pattern
  // fits, but the limit is 40.
  const cases: [check: (text: string) => boolean, good: string[], bad: string[]][] = [
    [
      (text) => codexEnvProblem(text) === null,
      ["my_env2", "org/repo: main", "a".repeat(100)],
      ["_env", "café", "a#b", "a".repeat(101), "", "env\n"],
    ],
    [
      (text) => SESSION_URL.test(text),
      ["https://x.org/s/1?a=b", `https://${"a".repeat(1000)}`],
      ["http://x.org", "https://x.org/a b", `https://x.org/"`, `https://${"a".repeat(1001)}`, "https://"],
    ],
    [
      appVersionOk,
      ["1.4.2", "2.0.0-beta.1", "1.2.3+build.5", "7"],
      ["1.2.3.4.5", "v1.2", `12.34.56-${"a".repeat(32)}`, "1.", ""],
    ],
  ];
  for (const [check, good, bad] of cases) {
    // Comparing lists rather than booleans makes a failure show which texts were misjudged.
    expect(good.filter((text) => !check(text))).toEqual([]);
    expect(bad.filter(check)).toEqual([]);
  }
});

test("an area picture is a PNG of at most 64 by 64 pixels", () => {
  const png = (width: number, height: number) => {
    // These 24 bytes become exactly 32 base64 characters without padding, so appending one "A"
    // below breaks the multiple of four.
    const head = Buffer.from("89504e470d0a1a0a0000000d494844520000000000000000", "hex");
    head.writeUInt32BE(width, 16);
    head.writeUInt32BE(height, 20);
    return head.toString("base64");
  };
  expect(areaPictureProblem(png(1, 1))).toBeNull();
  expect(areaPictureOf(png(64, 64))).toBe(png(64, 64));
  expect(areaPictureProblem(png(64, 65))).toBe("A picture is 64 pixels wide and high at most.");
  expect(areaPictureProblem(png(0, 5))).toBe("A picture is 64 pixels wide and high at most.");
  // This text is no PNG either, so the message proves that length is checked first.
  expect(areaPictureProblem("a".repeat(40_000))).toBe("That picture is too big.");
  for (const other of ["/9j/4AAQSkZJRgABAQAAAQAB", `${png(1, 1)}A`, "iVBORw0KGgo=", `${png(1, 1)}<><>`]) {
    expect(areaPictureProblem(other)).toBe("That isn't a PNG picture.");
  }
  expect([areaPictureOf(""), areaPictureOf(null)]).toEqual([null, null]);
});
