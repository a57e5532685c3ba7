import { expect, test } from "vitest";
import { updateDevice } from "../../../../device/config.ts";
import { writePatch } from "../../../../device/diffs.ts";
import { freshStart } from "../../../../store/fresh-start.testing.ts";
import { GET } from "./route.ts";

test("a session's patch is served as plain text to those who may see the planner", async () => {
  freshStart();
  const patch = "+<script>zażółć</script>\n";
  const id = writePatch(patch);
  const get = (id: string) => GET(new Request("http://127.0.0.1/"), { params: Promise.resolve({ id }) });
  expect((await get(id)).status).toBe(401);
  updateDevice({ withoutAccount: true });
  const answer = await get(id);
  expect(answer.headers.get("content-type")).toBe("text/plain; charset=utf-8");
  expect(await answer.text()).toBe(patch);
  expect((await get("../device")).status).toBe(404);
});
