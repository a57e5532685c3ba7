import { cpSync, globSync, lstatSync, mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { APP, buildAppWhenChanged } from "../tools/app.ts";
import { startAgain, startDesktop } from "./desktop-app.ts";

test("what users get runs wherever they put it, with all it needs", async () => {
  await buildAppWhenChanged();
  const app = join(mkdtempSync(join(tmpdir(), "program-")), "Tavrenly app");
  cpSync(APP, app, { recursive: true, verbatimSymlinks: true });
  const files = globSync("**/*", { cwd: app });
  expect(files.filter((path) => /\.test\.|\.testing\./.test(path))).toEqual([]);
  expect(files.filter((path) => lstatSync(join(app, path)).isSymbolicLink())).toEqual([]);

  const desktop = await startDesktop({ app });
  const page = await desktop.planner();
  await page.getByRole("heading", { name: "Today" }).waitFor();

  expect(await startAgain(desktop, "--quit")).toBe(0);
  expect(await desktop.ended).toBe(0);
});
