import { copyFileSync, renameSync, statSync } from "node:fs";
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

// Windows keeps files that are in use.
test.skipIf(process.platform === "win32")(
  "a page says that the plan's file was replaced, and has what was being written after a new start",
  async () => {
    const app = await startApp({ seed: "empty", errors: "ignore" });
    const file = join(app.folder, "data/ombrisk.db");
    await app.actions.createTaskAction({ title: "Ring Eva" });
    await expect.poll(() => statSync(`${file}-wal`).size, { timeout: 20_000 }).toBe(0);
    copyFileSync(file, `${file}.copy`);
    const page = await app.open("/inbox?task=INB-1");
    const title = page.getByLabel("Title");
    await title.fill("Ring Eva at noon");
    renameSync(`${file}.copy`, file);
    await page.getByText("The file of your plan was replaced while Tavrenly ran.").waitFor();

    await app.stop();
    await startApp({ folder: app.folder, env: { PORT: new URL(app.url).port } });
    await expect.poll(() => title.inputValue(), { timeout: 20_000 }).toBe("Ring Eva at noon");
  },
);
