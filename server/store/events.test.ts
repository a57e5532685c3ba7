import { expect, test } from "vitest";
import { onBothStores } from "./both-stores.testing.ts";
import { store } from "./facade.ts";
import { Outdated } from "./outdated.ts";

onBothStores((plan) => {
  const monday = { title: " Standup ", start: "2026-03-09T09:00", end: "2026-03-09T09:15" };

  test("activities are listed by their start, and weekly ones fall on each of their days", async () => {
    const areaId = plan.area("WRK");
    const weekly = await store.createEvent({ ...monday, areaId, recurrence: "weekly" });
    const once = { title: "Dentist", start: "2026-03-16T09:00", end: "2026-03-16T10:00" };
    const ids = [
      weekly,
      await store.createEvent(once),
      await store.createEvent({ ...monday, title: "Other" }),
    ];
    expect((await store.listEvents()).map((event) => event.id)).toEqual([ids[0], ids[2], ids[1]]);
    const stored = { ...monday, id: weekly, title: "Standup", areaId, recurrence: "weekly", doneOn: [] };
    expect(await store.getEvent(weekly)).toEqual(stored);
    const week = async () =>
      (await store.occurrences("2026-03-16", "2026-03-22")).map((event) => [event.title, event.start]);
    expect(await week()).toEqual([
      ["Standup", "2026-03-16T09:00"],
      ["Dentist", "2026-03-16T09:00"],
    ]);
    await store.deleteEvent(weekly);
    expect(await store.getEvent(weekly)).toBeNull();
    expect(await week()).toEqual([["Dentist", "2026-03-16T09:00"]]);
  });

  test("a change leaves the done days and all fields that it doesn't name", async () => {
    const id = await store.createEvent({ ...monday, areaId: plan.area("WRK"), recurrence: "weekly" });
    for (const day of ["2026-03-16", "2026-03-09", "2026-03-16"]) await store.setEventDone(id, day, true);
    await store.updateEvent(id, { title: " Daily ", areaId: null }, { title: "Standup" });
    await expect(store.updateEvent(id, { title: "Call" }, { title: "Standup" })).rejects.toThrow(Outdated);
    const changed = { title: "Daily", areaId: null, recurrence: "weekly", start: monday.start };
    expect(await store.getEvent(id)).toMatchObject({ ...changed, doneOn: ["2026-03-09", "2026-03-16"] });
    await store.setEventDone(id, "2026-03-09", false);
    expect((await store.getEvent(id))?.doneOn).toEqual(["2026-03-16"]);
  });
});
