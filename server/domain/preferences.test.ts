/*
 * Checks how preference topics are matched, shown and sorted, and how a stored row becomes a
 * preference or null. Topics are compared without regard to case, and the suggested ones keep
 * their English name whatever language they are typed in.
 */
import { expect, test } from "vitest";
import {
  byTopic,
  cleanPreference,
  preferenceOf,
  SUGGESTED_TOPICS,
  shownTopic,
  topicOrder,
  typedTopic,
} from "./preferences.ts";
import { createTranslator } from "./translate.ts";

test("suggested topics come first, in their order", () => {
  const suggested = SUGGESTED_TOPICS.map(({ name }) => name.toLowerCase());
  const topics = ["Zoo", "apples", ...suggested.toReversed()];
  expect(topics.sort(topicOrder)).toEqual([...suggested, "apples", "Zoo"]);
  expect(topicOrder("Résumé", "resume")).toBe(0);
});

test("a suggested topic is read and typed in Polish, and stays one topic", () => {
  const t = createTranslator("pl");
  expect(shownTopic("Dates and deadlines", t)).toBe("Daty i terminy");
  expect(typedTopic(" daty  i terminy", t)).toBe("Dates and deadlines");
  expect([shownTopic("Work", t), typedTopic("Praca ", t)]).toEqual(["Work", "Praca"]);
});

test("a preference row without a topic or a text is none", () => {
  // The id becomes a number and a missing date an empty string. Only the exact "agent" counts as
  // that source, so "Agent" falls back to "you".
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
  // The 500th character is the space, so the limit and the trim together leave 499 letters.
  expect(cleanPreference(`${"a".repeat(499)} ${"b".repeat(100)}`)).toBe("a".repeat(499));

  // Ids 2 and 4 share a topic apart from case, so the id decides between them.
  const order = [
    ["Food", 1],
    ["Writing tasks", 4],
    ["Agents and sessions", 3],
    ["writing tasks", 2],
  ] as const;
  const sorted = order.map(([topic, id]) => preferenceOf({ ...row, topic, id })!).sort(byTopic);
  expect(sorted.map(({ id }) => id)).toEqual([2, 4, 3, 1]);
});
