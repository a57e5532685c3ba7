import { expect, test } from "vitest";
import { DEFAULT_SETTINGS } from "../domain/settings.ts";
import type { Settings } from "../domain/types.ts";
import { onBothStores } from "./both-stores.testing.ts";
import { store } from "./facade.ts";
import { Outdated } from "./outdated.ts";

onBothStores(() => {
  test("a setting that isn't stored, or is cleared, has its default", async () => {
    expect(await store.getSettings()).toEqual(DEFAULT_SETTINGS);
    const given = { workStart: "08:00", workDays: [1, 2] };
    await store.setSettings({ ...given, terminal: "cmd" } as Partial<Settings>);
    expect(await store.getSettings()).toEqual({ ...DEFAULT_SETTINGS, ...given });
    await store.setSettings({ workStart: null, workDays: [3] } as unknown as Settings);
    expect(await store.getSettings()).toEqual({ ...DEFAULT_SETTINGS, workDays: [3] });
    // As an agent may write them, beside the planner.
    for (const workDays of ["mon", ["mon"], [0]]) {
      await store.setSettings({ workStart: 9, lunchEnd: "noon", workDays } as unknown as Settings);
      expect(await store.getSettings()).toEqual(DEFAULT_SETTINGS);
    }
  });

  test("preferences are listed by topic, the suggested ones first, and blank ones not at all", async () => {
    const add = (topic: string, text: string) => store.addPreference({ topic, text, source: "you" });
    const own = await add("Zebra", "Stripes");
    const first = await add("Writing tasks", "  Short\n titles ");
    expect(await add("Zebra", "  ")).toBeNull();
    expect(await store.listPreferences()).toEqual([first, own]);
    expect(first).toMatchObject({ topic: "Writing tasks", text: "Short titles", source: "you" });

    const { id } = own!;
    const change = (patch: Parameters<typeof store.updatePreference>[1]) => store.updatePreference(id, patch);
    expect(await change({ source: "agent" })).toMatchObject({ text: "Stripes", source: "agent" });
    expect(await change({ topic: "", text: "Dots", source: "you" })).toMatchObject({
      topic: "Zebra",
      text: "Dots",
    });
    const late = store.updatePreference(id, { text: "Squares", source: "you" }, { text: "Stripes" });
    await expect(late).rejects.toThrow(Outdated);
    expect(await store.updatePreference(0, { source: "you" })).toBeNull();
    expect([await store.deletePreference(id), await store.deletePreference(id)]).toEqual([true, false]);
  });
});
