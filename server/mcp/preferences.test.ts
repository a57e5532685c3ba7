import { expect, test } from "vitest";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.ts";
import { editPreferences } from "./preferences.ts";

test("preferences are edited together or not at all", async () => {
  freshStart();
  for (const { id } of await store.listPreferences()) await store.deletePreference(id);
  const topic = "time and schedule";
  const { added } = await editPreferences({ add: [{ topic, text: " Deep work\nbefore noon " }] }, "you");
  expect(added).toMatchObject([{ topic: "Time and schedule", text: "Deep work before noon", source: "you" }]);
  const id = added[0]!.id;

  const refused: [Parameters<typeof editPreferences>[0], string][] = [
    [{ remove: [id, 98, 99] }, "No preference #98, #99. get_preferences lists them with their ids."],
    [{ remove: [id], add: [{ topic: " ", text: "Text" }] }, "A preference needs a topic."],
    [{ remove: [id], change: [{ id, text: " " }] }, "A preference needs some words."],
    [{ remove: [id, 1.5] }, "Preferences are named by their ids."],
  ];
  for (const [edits, reason] of refused) {
    await expect(editPreferences(edits, "agent")).rejects.toThrow(reason);
    expect(await store.listPreferences()).toHaveLength(1);
  }

  const more = Array.from({ length: 99 }, (_, index) => ({ topic, text: `Wish ${index}` }));
  const { kept } = await editPreferences({ add: [{ topic, text: "deep work BEFORE noon" }, ...more] }, "you");
  expect(kept).toEqual(["deep work BEFORE noon"]);
  const oneMore = { add: [{ topic, text: "One more" }] };
  await expect(editPreferences(oneMore, "agent")).rejects.toThrow("(there are 100)");
  const swapped = await editPreferences(
    { ...oneMore, remove: [id], change: [{ id, text: "Gone" }] },
    "agent",
  );
  expect(swapped).toMatchObject({ changed: [], removed: [{ id }], added: [{ text: "One more" }] });
});
