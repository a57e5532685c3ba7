import { mkdirSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { expect, test } from "vitest";
import { startApp } from "./app.ts";

test("the folders in which agents worked are offered as areas and projects", async () => {
  const app = await startApp({ seed: "empty" });
  const home = join(app.folder, "home");
  const write = (path: string, text: string) => {
    mkdirSync(dirname(join(home, path)), { recursive: true });
    writeFileSync(join(home, path), text);
  };
  for (const path of ["acme/api", "acme/web", "beta/app", "beta/shop", "notes"]) {
    write(`clients/${path}/.git/HEAD`, "ref: refs/heads/main");
  }
  const longAgo = new Date(Date.now() - 121 * 24 * 60 * 60 * 1000);
  write("old-tool/.git/HEAD", "ref: refs/heads/main");
  utimesSync(join(home, "old-tool/.git/HEAD"), longAgo, longAgo);
  const worked = { [join(home, "clients/notes")]: {}, [join(home, "old-tool/src")]: {} };
  mkdirSync(join(home, "old-tool/src"));
  write(".claude.json", JSON.stringify({ projects: worked }));

  const { projects, areas } = await app.actions.findWorkAction();
  const at = (folder: string | null) => folder && relative(home, folder);
  expect(areas.map(({ folder, suggested }) => [at(folder), suggested]).sort()).toEqual([
    ["clients/acme", true],
    ["clients/beta", true],
  ]);
  expect(projects.map(({ folder, area, suggested }) => [at(folder), at(area), suggested]).sort()).toEqual([
    ["clients/acme/api", "clients/acme", true],
    ["clients/acme/web", "clients/acme", true],
    ["clients/beta/app", "clients/beta", true],
    ["clients/beta/shop", "clients/beta", true],
    ["clients/notes", null, true],
    ["old-tool", null, false],
  ]);
});
