import {
  cleanPreference,
  cleanTopic,
  MAX_PREFERENCES,
  SUGGESTED_TOPICS,
  sameTopic,
} from "../domain/preferences.ts";
import { withLineChanges } from "../domain/text-changes.ts";
import type { Preference } from "../domain/types.ts";
import { store, together } from "../store/facade.ts";
import { untilCurrent } from "../store/outdated.ts";

type Words = Pick<Preference, "topic" | "text">;

/** Several changes at once. They come from agents and pages, so nothing is sure of them. */
export type PreferenceEdit = {
  add?: readonly { topic: unknown; text: unknown }[];
  /** `from` is what its writer began with. */
  change?: readonly { id: unknown; topic?: unknown; text?: unknown; from?: Words }[];
  remove?: readonly unknown[];
};

export type EditedPreferences = {
  added: Preference[];
  changed: Preference[];
  removed: Preference[];
  /** The texts of additions that were saved already. */
  kept: string[];
};

/** Why an edit can't be made, as a sentence for whoever asked for it. */
class PreferenceError extends Error {
  override name = "PreferenceError";
}

/** Makes all changes or, with a `PreferenceError`, none. */
export const editPreferences = (
  edit: PreferenceEdit,
  source: Preference["source"],
): Promise<EditedPreferences> => untilCurrent(() => attempt(edit, source));

async function attempt(edit: PreferenceEdit, source: Preference["source"]): Promise<EditedPreferences> {
  const saved = await store.listPreferences();
  const { add, change, remove, kept } = checked(edit, saved);
  const seen = new Map(saved.map(({ id, text }) => [id, { text }]));
  const answers = await together(
    ...add.map(({ topic, text }) => ["addPreference", { topic, text, source }] as const),
    ...change.map(
      ({ id, topic, text }) => ["updatePreference", id, { topic, text, source }, seen.get(id)] as const,
    ),
    ...remove.map(({ id }) => ["deletePreference", id] as const),
  );
  const removed = answers.splice(add.length + change.length);
  const there = (preferences: unknown[]) =>
    preferences.filter((preference) => preference !== null) as Preference[];
  return {
    removed: remove.filter((_, at) => removed[at]),
    changed: there(answers.slice(add.length)),
    added: there(answers.slice(0, add.length)),
    kept,
  };
}

function checked(edit: PreferenceEdit, saved: readonly Preference[]) {
  const { add, change, remove } = withRemoved(edit, saved);
  checkForm({ add, change, remove }, saved);
  // Who renames all of a topic may want nothing but other letters in its name.
  const moving = new Set(change.filter(({ topic, text }) => topic && text === undefined).map(({ id }) => id));
  const { topicOf, textOf } = cleaners(saved.filter(({ id }) => !moving.has(id)));
  const before = new Map<unknown, Preference>(saved.map((preference) => [preference.id, preference]));

  const after = new Map(before);
  for (const { id, topic, text, from } of change) {
    const current = after.get(id)!;
    after.set(id, {
      ...current,
      topic: topic === undefined ? current.topic : topicOf(topic),
      text: text === undefined ? current.text : textOf(joined(text, from, current.text)),
    });
  }
  for (const id of remove) after.delete(id);

  const added: Words[] = [];
  const kept: string[] = [];
  for (const words of add) {
    const wanted = { topic: topicOf(words.topic), text: textOf(words.text) };
    const isSaved = [...after.values(), ...added].some(({ text }) => sameWords(text, wanted.text));
    if (isSaved) kept.push(wanted.text);
    else added.push(wanted);
  }
  if (after.size + added.length > MAX_PREFERENCES) {
    throw new PreferenceError(
      `At most ${MAX_PREFERENCES} preferences: change or remove some first (there are ${saved.length}).`,
    );
  }
  return {
    add: added,
    change: [...after.values()].filter(({ id, topic, text }) => {
      const { topic: oldTopic, text: oldText } = before.get(id)!;
      return topic !== oldTopic || text !== oldText;
    }),
    remove: saved.filter(({ id }) => remove.includes(id)),
    kept,
  };
}

/** What somebody else has removed while its user was writing in it is added anew. */
function withRemoved({ add = [], change = [], remove = [] }: PreferenceEdit, saved: readonly Preference[]) {
  const isThere = ({ id }: { id: unknown }) => saved.some((preference) => preference.id === id);
  const again = change.flatMap(({ from, text, ...words }) =>
    from && !isThere(words) ? { topic: from.topic, text } : [],
  );
  return {
    add: [...add, ...again],
    change: change.filter((words) => !words.from || isThere(words)),
    remove,
  };
}

/** With the words that somebody else has put into it meanwhile. */
const joined = (text: unknown, from: Words | undefined, saved: string) =>
  typeof from?.text === "string" ? withLineChanges(text as string, from.text, saved) : text;

function checkForm({ add, change, remove }: Required<PreferenceEdit>, saved: readonly Preference[]): void {
  const ids = [...change.map(({ id }) => id), ...remove];
  if (!ids.every(Number.isSafeInteger)) throw new PreferenceError("Preferences are named by their ids.");
  const required = add.flatMap(({ topic, text }) => [topic, text]);
  const optional = change.flatMap(({ topic, text }) => [topic, text]).filter((words) => words !== undefined);
  if ([...required, ...optional].some((words) => typeof words !== "string")) {
    throw new PreferenceError("A preference needs some words, and a topic.");
  }
  const unknown = [...new Set(ids)].filter((id) => !saved.some((preference) => preference.id === id));
  if (unknown.length === 0) return;
  const list = unknown.map((id) => `#${id}`).join(", ");
  throw new PreferenceError(`No preference ${list}. get_preferences lists them with their ids.`);
}

function cleaners(saved: readonly Preference[]) {
  const known = [...saved.map(({ topic }) => topic), ...SUGGESTED_TOPICS.map(({ name }) => name)];
  return {
    /** Written as the same topic already is. */
    topicOf(words: unknown): string {
      const topic = cleanTopic(words);
      if (!topic) throw new PreferenceError("A preference needs a topic.");
      return known.find((other) => sameTopic(other, topic)) ?? topic;
    },
    textOf(words: unknown): string {
      const text = cleanPreference(words);
      if (!text) throw new PreferenceError("A preference needs some words.");
      return text;
    },
  };
}

const sameWords = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();
