import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { projectFolder } from "../device/bindings.ts";
import { onBothStores } from "./both-stores.testing.ts";
import { store } from "./facade.ts";

onBothStores((plan) => {
  const created = async (name: string) => (await store.createProject({ name, areaId: plan.area("DEV") })).id;

  function workingCopy(remote: string): string {
    const path = join(plan.folder, "code");
    mkdirSync(join(path, ".git"), { recursive: true });
    writeFileSync(join(path, ".git", "config"), `[remote "origin"]\n\turl = ${remote}\n`);
    return path;
  }

  test("a project knows the repository of its folder, also without the folder", async () => {
    const folder = workingCopy("git@github.com:me/site.git");
    const areaId = plan.area("DEV");
    const { id } = await store.createProject({ name: " Site ", areaId, folder });
    const repo = "github.com/me/site";
    expect(await store.getProject(id)).toMatchObject({ name: "Site", folder, repo, sort: 1 });
    await store.updateProject(id, { folder: null });
    expect(await store.getProject(id)).toMatchObject({ folder: null, repo });
    const other = await store.createProject({ name: "Site", areaId, folder: "gone" });
    expect(other).toMatchObject({ folder: null, sort: 2 });
    expect(other.id).not.toBe(id);
  });

  test("a change that can't be used is refused", async () => {
    const id = await created("Site");
    const refused: [patch: Parameters<typeof store.updateProject>[1], sentence: string][] = [
      [{ folder: "/no/such" }, "Can't use the folder /no/such: That folder doesn't exist."],
      [{ folder: plan.folder, codexEnv: "é" }, "Use the environment's label or id"],
      [{ areaId: "00000000-0000-4000-8000-000000000000" }, ""],
    ];
    for (const [patch, sentence] of refused) {
      await expect(store.updateProject(id, { ...patch, name: "New" })).rejects.toThrow(sentence);
    }
    expect(await store.getProject(id)).toMatchObject({ name: "Site", codexEnv: null, folder: null });
    await store.updateProject(id, { codexEnv: " site " });
    expect((await store.getProject(id))!.codexEnv).toBe("site");
    await store.updateProject(id, { codexEnv: "  " });
    expect((await store.getProject(id))!.codexEnv).toBeNull();
  });

  test("deleting a project leaves its tasks in their area", async () => {
    const [id, next] = [await created("First"), await created("Next")];
    await store.updateProject(next, { afterProjectId: id });
    const task = await store.createTask({ title: "Task", projectId: id, relatedProjectId: id });
    await store.deleteProject(id);
    const place = { areaId: plan.area("DEV"), projectId: null, relatedProjectId: null };
    expect(await store.getTask(task.id)).toMatchObject(place);
    expect(await store.listProjects()).toMatchObject([{ id: next, afterProjectId: null }]);
  });

  test("a project's move to another area takes its tasks along", async () => {
    const projectId = await created("Site");
    const task = await store.createTask({ title: "Task", projectId });
    await store.updateProject(projectId, { areaId: plan.area("PER") });
    expect(await store.getTask(task.id)).toMatchObject({ areaId: plan.area("PER"), key: "DEV-1" });
  });

  test("a merged project's tasks follow those of the other one", async () => {
    const { folder } = plan;
    const areaId = plan.area("WRK");
    const { id: from } = await store.createProject({ name: "From", areaId, agent: "codex", folder });
    const into = await created("Into");
    for (const projectId of [from, from, into, into, into]) {
      await store.createTask({ title: projectId === from ? "from" : "into", projectId });
    }
    const related = await store.createTask({ title: "Related", relatedProjectId: from });
    await store.mergeProject(from, into);
    const tasks = await store.listTasks({ projectId: into });
    expect(tasks.map((task) => [task.title, task.sortOrder, task.areaId])).toEqual(
      ["into", "into", "into", "from", "from"].map((title, at) => [title, at + 1, plan.area("DEV")]),
    );
    expect((await store.getTask(related.id))!.relatedProjectId).toBe(into);
    expect(await store.listProjects()).toMatchObject([{ id: into, agent: "codex" }]);
    expect(projectFolder(from)).toBe(folder);
  });

  test("a merge never lets a project wait for itself", async () => {
    const names = ["From", "Between", "Into", "Other"];
    const ids: string[] = [];
    for (const name of names) ids.push(await created(name));
    const [from, between, into, other] = ids as [string, string, string, string];
    await store.updateProject(between, { afterProjectId: from });
    await store.updateProject(into, { afterProjectId: between });
    await store.updateProject(other, { afterProjectId: from });
    await store.mergeProject(from, into);
    const after = new Map(
      (await store.listProjects()).map((project) => [project.id, project.afterProjectId]),
    );
    expect(after).toEqual(
      new Map([
        [between, into],
        [into, null],
        [other, into],
      ]),
    );
  });
});
