import { oneLine } from "./text.ts";
import type { Translator } from "./translate.ts";
import type { Preference } from "./types.ts";

/** The topics that agent preferences are offered under, in the order in which topics are listed. */
export const SUGGESTED_TOPICS: readonly { name: string; hint: string }[] = [
  { name: "Time and schedule", hint: "When to plan which work, focus time, breaks, days off" },
  { name: "Dates and deadlines", hint: "Due dates and planned days, buffers, reminders" },
  { name: "Writing tasks", hint: "Language, how much detail, estimates, Done when items, labels" },
  { name: "Projects and places", hint: "Which area, project, workspace or computer work goes to" },
  { name: "Agents and sessions", hint: "Which agent does what, models, where sessions run" },
];

export const PREFERENCE_TEXT_MAX = 500;
export const PREFERENCE_TOPIC_MAX = 60;
export const MAX_PREFERENCES = 100;

export const sameTopic = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

export const topicHint = (topic: string) => SUGGESTED_TOPICS.find(({ name }) => sameTopic(name, topic))?.hint;

/** Suggested topics are stored in English, as agents write them. */
export const shownTopic = (topic: string, t: Translator) => (topicHint(topic) ? t(topic) : topic);

/** What is stored for a topic that was typed by the name it is shown under. */
export function typedTopic(typed: string, t: Translator): string {
  const topic = cleanTopic(typed);
  const suggested = SUGGESTED_TOPICS.find(({ name }) =>
    [name, t(name)].some((known) => sameTopic(known, topic)),
  );
  return suggested?.name ?? topic;
}

const collator = new Intl.Collator(undefined, { sensitivity: "base" });

/** Sorts the suggested topics first, in their order. */
export function topicOrder(one: string, other: string): number {
  return topicRank(one) - topicRank(other) || collator.compare(one, other);
}

function topicRank(topic: string): number {
  const rank = SUGGESTED_TOPICS.findIndex(({ name }) => sameTopic(name, topic));
  return rank < 0 ? SUGGESTED_TOPICS.length : rank;
}

export function cleanPreference(text: unknown): string {
  return oneLine(text, PREFERENCE_TEXT_MAX).trim();
}

export function cleanTopic(topic: unknown): string {
  return oneLine(topic, PREFERENCE_TOPIC_MAX).trim();
}

/** Null for a row without a topic or a text, which is no preference. */
export function preferenceOf(row: Record<string, unknown>): Preference | null {
  const topic = cleanTopic(row.topic);
  const text = cleanPreference(row.text);
  if (!topic || !text) return null;
  const source = row.source === "agent" ? "agent" : "you";
  return { id: Number(row.id), topic, text, source, updatedAt: String(row.updated_at ?? "") };
}

export function byTopic(a: Preference, b: Preference): number {
  return topicOrder(a.topic, b.topic) || a.id - b.id;
}
