import { expect, test } from "vitest";
import { areaFolder, setAreaFolder } from "../device/bindings.ts";
import { onBothStores } from "./both-stores.testing.ts";
import { store } from "./facade.ts";
import { Outdated } from "./outdated.ts";

/** A PNG of one pixel. */
const PICTURE =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

onBothStores((plan) => {
  const areaOf = async (id: string) => (await store.listAreas()).find((area) => area.id === id)!;

  test("areas of one name get ids and keys of their own, also when they are made at once", async () => {
    const names = ["Work", "Łąka", "!!!", "!!!"];
    const made = await Promise.all(names.map((name) => store.createArea({ name, color: "#6A8DC3" })));
    expect(made.map((area) => area.name)).toEqual(names);
    const areas = await store.listAreas();
    for (const field of ["id", "key"] as const) {
      expect(new Set(areas.map((area) => area[field])).size).toBe(9);
    }
  });

  test("an area keeps its key when it is given its own name again, and gets another with another name", async () => {
    const id = plan.area("PER");
    await store.updateArea(id, { name: " Personal ", color: "#123456" });
    expect(await areaOf(id)).toMatchObject({ name: "Personal", key: "PER", color: "#123456" });
    await store.updateArea(id, { name: "  ", sort: 9 });
    expect(await areaOf(id)).toMatchObject({ name: "Personal", key: "PER", sort: 9 });
    await store.updateArea(id, { name: "Garden" });
    expect((await areaOf(id)).key).toMatch(/^G/);
  });

  test("a place is written only over the one that was seen", async () => {
    const areaId = plan.area("PER");
    const project = await store.createProject({ name: "Pond", areaId });
    const { sort } = await areaOf(areaId);
    await store.updateArea(areaId, { sort: 7 }, { sort });
    await store.updateProject(project.id, { sort: 7 }, { sort: project.sort });
    await expect(store.updateArea(areaId, { sort: 8 }, { sort })).rejects.toThrow(Outdated);
    await expect(store.updateProject(project.id, { sort: 8 }, { sort: project.sort })).rejects.toThrow(
      Outdated,
    );
    expect([(await areaOf(areaId)).sort, (await store.getProject(project.id))?.sort]).toEqual([7, 7]);
  });

  test("an area has an icon or a picture, never both", async () => {
    const id = plan.area("WRK");
    await store.updateArea(id, { icon: "house" });
    expect(await areaOf(id)).toMatchObject({ icon: "house", picture: null });
    await store.updateArea(id, { picture: PICTURE });
    expect(await areaOf(id)).toMatchObject({ icon: null, picture: expect.stringMatching(/^[0-9a-f]{16}$/) });
    expect(await store.areaPicture(id)).toBe(PICTURE);
    await store.updateArea(id, { icon: "house", picture: PICTURE });
    expect(await areaOf(id)).toMatchObject({ icon: "house", picture: null });
    await store.updateArea(id, { icon: "no such icon", picture: "no picture" });
    expect(await areaOf(id)).toMatchObject({ icon: null, picture: null });
    expect(await store.areaPicture("nowhere")).toBeNull();
  });

  test("a repository is only written when it is one", async () => {
    const id = plan.area("WRK");
    await store.setAreaRepo(id, "github.com/me/plan");
    await store.setAreaRepo(id, "C:\\plan");
    expect((await areaOf(id)).repo).toBe("github.com/me/plan");
  });

  test("deleting an area sends its tasks to the inbox and cuts every tie to it", async () => {
    const [dev, work] = [plan.area("DEV"), plan.area("WRK")];
    const { id: inside } = await store.createProject({ name: "Inside", areaId: dev });
    const { id: outside } = await store.createProject({ name: "Outside", areaId: work });
    await store.updateProject(outside, { afterProjectId: inside });
    setAreaFolder(dev, plan.folder);
    const moved = await store.createTask({ title: "Its own", areaId: dev, projectId: inside });
    const related = await store.createTask({ title: "Related", areaId: work, relatedProjectId: inside });
    const hours = { start: "2026-03-05T10:00", end: "2026-03-05T11:00" };
    const event = await store.createEvent({ title: "Review", areaId: dev, ...hours });

    await store.deleteArea(dev);
    expect(await store.getTask(moved.id)).toMatchObject({ key: "DEV-1", areaId: null, projectId: null });
    expect(await store.getTask(related.id)).toMatchObject({ areaId: work, relatedProjectId: null });
    expect(await store.listProjects()).toMatchObject([{ id: outside, afterProjectId: null }]);
    expect((await store.getEvent(event))?.areaId).toBeNull();
    expect(areaFolder(dev)).toBeNull();
  });
});
