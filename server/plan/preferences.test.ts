import { expect, test } from "vitest";
import { MAX_PREFERENCES } from "../domain/preferences.ts";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { editPreferences, type PreferenceEdit } from "./preferences.ts";

const edit = (change: PreferenceEdit) => editPreferences(change, "you");
const texts = async () => (await store.listPreferences()).map(({ topic, text }) => `${topic}: ${text}`);

test("preferences are added, changed and removed together, none twice", async () => {
  freshStart();
  await edit({ add: [{ topic: "time and schedule", text: " Deep work\nbefore noon " }] });
  await edit({ add: [{ topic: "Coffee", text: "One" }] });
  const result = await edit({
    add: [
      { topic: "coffee", text: "deep work before noon" },
      { topic: "COFFEE", text: "Café" },
      { topic: "Coffee", text: "Cafe" },
      { topic: "Coffee", text: "CAFE" },
    ],
    change: [
      { id: 1, text: "Deep work before noon" },
      { id: 2, text: "Two" },
    ],
    remove: [2],
  });
  expect(result).toMatchObject({
    added: [{ text: "Café" }, { text: "Cafe" }],
    changed: [],
    removed: [{ text: "One" }],
    kept: ["deep work before noon", "CAFE"],
  });
  expect(await texts()).toEqual(["Time and schedule: Deep work before noon", "Coffee: Café", "Coffee: Cafe"]);

  const coffee = result.added.map(({ id }) => id);
  await edit({ change: [{ id: coffee[0], topic: "COFFEE" }] });
  expect((await texts())[1]).toBe("Coffee: Café");
  await edit({ change: coffee.map((id) => ({ id, topic: "COFFEE" })) });
  expect((await texts())[1]).toBe("COFFEE: Café");
});

test("an edit with one fault changes nothing", async () => {
  freshStart();
  const add = Array.from({ length: MAX_PREFERENCES }, (_, n) => ({ topic: "Topic", text: `Text ${n}` }));
  await edit({ add });
  const before = await store.stateVersion();
  const more = { topic: "Topic", text: "More" };
  const faults: [PreferenceEdit, string][] = [
    [{ add: [more] }, "At most 100 preferences: change or remove some first (there are 100)."],
    [{ remove: [1, 1.5] }, "Preferences are named by their ids."],
    [{ remove: [1], add: [{ topic: "Topic", text: 5 }] }, "A preference needs some words, and a topic."],
    [
      { remove: [1, 101], change: [{ id: 102 }] },
      "No preference #102, #101. get_preferences lists them with their ids.",
    ],
    [{ change: [{ id: 1, topic: " " }] }, "A preference needs a topic."],
    [{ change: [{ id: 1, text: "\n" }], remove: [1] }, "A preference needs some words."],
  ];
  for (const [change, fault] of faults) await expect(edit(change)).rejects.toThrow(fault);
  expect(await store.stateVersion()).toBe(before);
  await edit({ remove: [1], add: [more] });
  expect(await store.listPreferences()).toHaveLength(MAX_PREFERENCES);
});
