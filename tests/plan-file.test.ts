import { copyFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startApp } from "./app.ts";

test("a copy of the plan's file that is put back by hand is the plan from then on", async () => {
  const app = await startApp({ seed: "empty" });
  const file = join(app.folder, "data/ombrisk.db");
  const copy = join(app.folder, "copy.db");
  await app.actions.createTaskAction({ title: "Before" });
  await app.stop();
  copyFileSync(file, copy);

  const changed = await startApp({ folder: app.folder });
  await changed.actions.createTaskAction({ title: "After" });
  await changed.stop();
  copyFileSync(copy, file);

  const restored = await startApp({ folder: app.folder });
  const told = JSON.stringify(await (await restored.connectAgent()).callTool({ name: "list_tasks" }));
  expect(told).toContain("Before");
  expect(told).not.toContain("After");
});
