import { mkdirSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { expect, test } from "vitest";
import { type App, startApp } from "./app.ts";

/** A home folder with two clients' repositories and one more, in which an agent worked. */
function homeWithWork(app: App) {
  const home = join(app.folder, "home");
  // Written in one moment, or the latest folder would come first.
  const now = new Date();
  const write = (path: string, text: string) => {
    mkdirSync(dirname(join(home, path)), { recursive: true });
    writeFileSync(join(home, path), text);
    utimesSync(join(home, path), now, now);
  };
  for (const path of ["acme/api", "acme/web", "beta/app", "beta/shop", "notes"]) {
    write(`clients/${path}/.git/HEAD`, "ref: refs/heads/main");
  }
  return { home, write };
}

test("the folders in which agents worked are offered as areas and projects", async () => {
  const app = await startApp({ seed: "empty" });
  const { home, write } = homeWithWork(app);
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

test("the first start offers to bring everything over, once and never in the middle of something", async () => {
  const app = await startApp({ seed: "empty", device: { importOffered: false } });
  const { home, write } = homeWithWork(app);
  write(".claude.json", JSON.stringify({ projects: { [join(home, "clients/notes")]: {} } }));

  const page = await app.open("/today");
  const offer = page.getByRole("dialog", { name: "Bring your projects over" });
  await offer.waitFor();
  await page.reload();
  // The look through the folders ends while a task is being written.
  const looked = page.waitForResponse(/findWorkAction/);
  await page.keyboard.press("c");
  const title = page.getByRole("dialog").getByRole("textbox").first();
  await title.fill("Call");
  await looked;
  await page.keyboard.type(" Ann");
  expect(await title.inputValue()).toBe("Call Ann");
  expect(await offer.count()).toBe(0);
  await page.keyboard.press("Control+Enter");

  await offer.getByRole("button", { name: "Add 2 areas and 5 projects" }).click();
  await page
    .getByRole("status")
    .filter({ hasText: "Added the areas acme, beta, added 5 projects" })
    .waitFor();
  await offer.waitFor({ state: "detached" });
  const agent = await app.connectAgent();
  const told = JSON.stringify(await agent.callTool({ name: "list_projects" }));
  for (const path of ["acme/api", "beta/shop", "notes"]) expect(told).toContain(`clients/${path}`);

  const asked: string[] = [];
  page.on("request", (request) => asked.push(request.url()));
  await page.reload();
  await page.waitForResponse(/api\/state/);
  expect(asked.filter((url) => url.includes("findWork"))).toEqual([]);
});
