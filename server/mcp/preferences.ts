import { cleanPreference, cleanTopic } from "../domain/cleaners.ts";
import { MAX_PREFERENCES, SUGGESTED_TOPICS, sameTopic } from "../domain/labels.ts";
import type { Preference } from "../domain/types.ts";
import { store } from "../store/facade.ts";

/** What an edit asks for can't be done, for a reason that its author should read. */
export class PreferenceError extends Error {
  override name = "PreferenceError";
}

export type PreferenceEdits = {
  add?: { topic: string; text: string }[] | null;
  change?: { id: number; topic?: string | null; text?: string | null }[] | null;
  remove?: number[] | null;
};

/** `kept` are texts that were to be added and stand there already. */
export type PreferenceChanges = {
  added: Preference[];
  changed: Preference[];
  removed: Preference[];
  kept: string[];
};

export const sameWords = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

/** Applies the edits together, or none of them when one can't be. */
export async function editPreferences(
  edits: PreferenceEdits,
  source: Preference["source"],
): Promise<PreferenceChanges> {
  const add = edits.add ?? [];
  const change = edits.change ?? [];
  const remove = new Set(edits.remove ?? []);
  const ids = [...change.map(({ id }) => id), ...remove];
  if (!ids.every(Number.isSafeInteger)) throw new PreferenceError("Preferences are named by their ids.");
  const words = [
    ...add.flatMap(({ topic, text }) => [topic, text]),
    ...change.flatMap(({ topic, text }) => [topic ?? "", text ?? ""]),
  ];
  if (!words.every((given) => typeof given === "string")) {
    throw new PreferenceError("A preference needs some words, and a topic.");
  }

  const saved = new Map((await store.listPreferences()).map((preference) => [preference.id, preference]));
  const unknown = [...new Set(ids)].filter((id) => !saved.has(id));
  if (unknown.length > 0) {
    const named = unknown.map((id) => `#${id}`).join(", ");
    throw new PreferenceError(`No preference ${named}. get_preferences lists them with their ids.`);
  }

  const topics = [
    ...[...saved.values()].map(({ topic }) => topic),
    ...SUGGESTED_TOPICS.map(({ name }) => name),
  ];
  const topicOf = (typed: string) => {
    const topic = cleanTopic(typed);
    if (!topic) throw new PreferenceError("A preference needs a topic.");
    return topics.find((known) => sameTopic(known, topic)) ?? topic;
  };
  const textOf = (typed: string) => {
    const text = cleanPreference(typed);
    if (!text) throw new PreferenceError("A preference needs some words.");
    return text;
  };

  const after = new Map(saved);
  for (const { id, topic, text } of change) {
    const { topic: oldTopic, text: oldText, ...rest } = after.get(id)!;
    after.set(id, {
      ...rest,
      topic: topic == null ? oldTopic : topicOf(topic),
      text: text == null ? oldText : textOf(text),
    });
  }
  for (const id of remove) after.delete(id);

  const texts = [...after.values()].map(({ text }) => text);
  const fresh: { topic: string; text: string }[] = [];
  const kept: string[] = [];
  for (const typed of add) {
    const preference = { topic: topicOf(typed.topic), text: textOf(typed.text) };
    if (texts.some((text) => sameWords(text, preference.text))) {
      kept.push(preference.text);
    } else {
      fresh.push(preference);
      texts.push(preference.text);
    }
  }
  if (texts.length > MAX_PREFERENCES) {
    throw new PreferenceError(
      `At most ${MAX_PREFERENCES} preferences: change or remove some first (there are ${saved.size}).`,
    );
  }

  const changes: PreferenceChanges = { added: [], changed: [], removed: [], kept };
  for (const id of remove) if (await store.deletePreference(id)) changes.removed.push(saved.get(id)!);
  for (const { id, topic, text } of after.values()) {
    const before = saved.get(id)!;
    if (topic === before.topic && text === before.text) continue;
    const changed = await store.updatePreference(id, { topic, text, source });
    if (changed) changes.changed.push(changed);
  }
  for (const preference of fresh) {
    const added = await store.addPreference({ ...preference, source });
    if (added) changes.added.push(added);
  }
  return changes;
}
