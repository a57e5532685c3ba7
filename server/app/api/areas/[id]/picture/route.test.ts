import { expect, test } from "vitest";
import { updateDevice } from "../../../../../device/config.ts";
import { store } from "../../../../../store/facade.ts";
import { freshStart } from "../../../../../store/fresh-start.testing.ts";
import { GET } from "./route.ts";

/** A PNG of one pixel. */
const PICTURE =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

test("an area's picture is served to those who may see the planner, and kept while it is the current one", async () => {
  freshStart();
  await store.updateArea("work", { picture: PICTURE });
  const area = (await store.listAreas()).find(({ id }) => id === "work");
  const get = (id: string, version = area?.picture) =>
    GET(new Request(`http://127.0.0.1/api/areas/${id}/picture?v=${version}`), {
      params: Promise.resolve({ id }),
    });
  expect((await get("work")).status).toBe(401);

  updateDevice({ withoutAccount: true });
  const current = await get("work");
  expect(current.headers.get("content-type")).toBe("image/png");
  expect(current.headers.get("cache-control")).toContain("immutable");
  expect(Buffer.from(await current.arrayBuffer()).toString("base64")).toBe(PICTURE);
  expect((await get("work", "0123456789abcdef")).headers.get("cache-control")).toBe("no-store");
  expect((await get("health")).status).toBe(404);
});
