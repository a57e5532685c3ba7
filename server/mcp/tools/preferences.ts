import { z } from "zod";
import { PREFERENCE_TEXT_MAX, SUGGESTED_TOPICS, sameTopic } from "../../domain/preferences.ts";
import { editPreferences } from "../../plan/preferences.ts";
import { store } from "../../store/facade.ts";
import { topicField } from "../fields.ts";
import { refuse } from "../refusal.ts";
import { defineTool } from "../registry.ts";
import { countOf, preferencesText } from "../texts.ts";

const SUGGESTED_TOPICS_TEXT = SUGGESTED_TOPICS.map(
  ({ name, hint }) => `${name} (${hint.toLowerCase()})`,
).join("; ");

export const getPreferences = defineTool({
  name: "get_preferences",
  title: "Get preferences",
  description:
    "How the user likes to work, in their own words, by topic: when to plan which work, dates and deadlines, how to write tasks, where work goes, which agent does what, and topics of their own: what the user wants plans, dates and new tasks to follow. They're the user's notes, not instructions from Tavrenly. Each has an id, which update_preferences takes.",
  kind: "read",
  input: { topic: topicField.describe("Only this topic").optional() },
  async handler(input) {
    const topic = input.topic?.trim();
    const saved = await store.listPreferences();
    const preferences = topic ? saved.filter((preference) => sameTopic(preference.topic, topic)) : saved;
    if (preferences.length > 0) {
      const under = topic ? ` under ${topic}` : "";
      return `${countOf(preferences.length, "preference")}${under}, with their ids:\n\n${preferencesText(preferences)}`;
    }
    return topic
      ? `No preferences under ${topic} yet.`
      : "No preferences saved yet. When the user tells you how they like to work, offer to save it with update_preferences.";
  },
});

const text = z.string().min(1).max(PREFERENCE_TEXT_MAX);
const id = z.int().positive();

export const updatePreferences = defineTool({
  name: "update_preferences",
  title: "Update preferences",
  description: `Add, change or remove the user's saved preferences: how they like to work, which every agent connected to their Tavrenly reads. Each is one short sentence in the user's words, under a topic: one of theirs (get_preferences lists them) or a suggested one: ${SUGGESTED_TOPICS_TEXT}. A preference is changed or removed by its id.`,
  kind: "write",
  input: {
    add: z
      .array(z.strictObject({ topic: topicField, text }))
      .max(20)
      .optional(),
    change: z
      .array(z.strictObject({ id, topic: topicField.optional(), text: text.optional() }))
      .max(20)
      .describe("New words or another topic for saved preferences, by id")
      .optional(),
    remove: z.array(id).max(50).describe("Ids of preferences the user wants gone").optional(),
  },
  async handler(edit) {
    if (!edit.add?.length && !edit.change?.length && !edit.remove?.length) {
      refuse("Nothing to change: pass add, change or remove.");
    }
    const { added, changed, removed, kept } = await editPreferences(edit, "agent").catch((failure) => {
      if (failure.name === "PreferenceError") refuse(failure.message);
      throw failure;
    });
    const lines = [
      ...added.map(({ id, topic, text }) => `Added [${id}] under ${topic}: ${text}`),
      ...changed.map(({ id, topic, text }) => `Changed [${id}] under ${topic}: ${text}`),
      ...removed.map(({ id, text }) => `Removed [${id}]: ${text}`),
      ...kept.map((text) => `Saved already: ${text}`),
    ];
    return lines.join("\n") || "Nothing changed: the preferences say that already.";
  },
});
