import { beforeEach, expect, test } from "vitest";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { edgeWouldLoop, startsAfterWouldLoop } from "./loops.ts";

beforeEach(freshStart);

test("neither tasks nor projects wait for each other in a circle", async () => {
  const tasks: number[] = [];
  for (const title of ["one", "two", "three"]) tasks.push((await store.createTask({ title })).id);
  const [one, two, three] = tasks as [number, number, number];
  await store.createEdge(one, two);
  await store.createEdge(two, three);
  expect([await edgeWouldLoop(three, one), await edgeWouldLoop(one, one)]).toEqual([true, true]);
  expect(await edgeWouldLoop(one, three)).toBe(false);
  // A circle from elsewhere doesn't keep the search going.
  await store.createEdge(three, two);
  expect(await edgeWouldLoop(one, two)).toBe(false);

  const projects: string[] = [];
  for (const name of ["a", "b", "c"]) projects.push((await store.createProject({ name, areaId: "work" })).id);
  const [a, b, c] = projects as [string, string, string];
  await store.updateProject(b, { afterProjectId: a });
  await store.updateProject(c, { afterProjectId: b });
  expect([await startsAfterWouldLoop(a, c), await startsAfterWouldLoop(a, a)]).toEqual([true, true]);
  expect(await startsAfterWouldLoop(c, a)).toBe(false);
});
