import { cpSync, globSync, lstatSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { APP } from "../tools/app.ts";
import { putTogether } from "../tools/package.ts";
import { startAgain, startDesktop } from "./desktop-app.ts";

test("what users get runs wherever they put it, with all it needs", async () => {
  const app = join(mkdtempSync(join(tmpdir(), "program-")), "Tavrenly app");
  cpSync(APP, app, { recursive: true, verbatimSymlinks: true });
  const files = globSync("**/*", { cwd: app });
  expect(files.filter((path) => /\.test\.|\.testing\./.test(path))).toEqual([]);
  expect(files.filter((path) => lstatSync(join(app, path)).isSymbolicLink())).toEqual([]);

  const desktop = await startDesktop({ app });
  const page = await desktop.planner();
  await page.getByRole("heading", { name: "Today" }).waitFor();

  // Put together with the shell's program it is the same app: the running one listens to it.
  const program = join(APP, "../tested");
  onTestFinished(() => rmSync(program, { recursive: true, force: true }));
  putTogether(join(import.meta.dirname, "../desktop/here"), program);
  const packed = { folder: desktop.folder, program: [join(program, "Tavrenly")] };
  expect(await startAgain(packed, "--quit")).toBe(0);
  expect(await desktop.ended).toBe(0);
});
