import { beforeAll, test } from "vitest";
import { type App, startApp } from "./app.ts";

let app: App;
beforeAll(async () => {
  app = await startApp({ seed: "empty" });
});

test("areas and projects are made, named and dated in their table", async () => {
  await app.actions.createProjectAction({ name: "Budget", areaId: "work" });
  const page = await app.open("/projects");
  const main = page.getByRole("region", { name: "Projects", exact: true });

  await main.getByRole("button", { name: "New area" }).click();
  await page.keyboard.type("Garden");
  await page.keyboard.press("Enter");
  await main.getByRole("link", { name: "Garden" }).waitFor();

  await main.getByRole("button", { name: "Collapse Garden" }).click();
  await main.getByRole("button", { name: "New project", exact: true }).click();
  await page.getByRole("menuitem", { name: "Garden" }).click();
  await page.keyboard.type("Pond");
  await page.keyboard.press("Enter");
  await page.waitForURL("**/project/*");
  await page.goBack();

  await main.getByRole("button", { name: "Target date for Pond" }).click();
  await page.getByRole("textbox", { name: "Type a date" }).fill("14 March 2025");
  await page.keyboard.press("Enter");
  const target = main.getByRole("button", { name: "Target date for Pond" });
  await target.getByText("14 Mar").waitFor();

  await main.getByRole("link", { name: "Pond" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Rename" }).click();
  await page.keyboard.type("Fish pond");
  await page.reload();
  await main.getByRole("link", { name: "Fish pond" }).waitFor();

  // Whoever goes on elsewhere gets there, also past the row that was being named, and what was typed is kept.
  const sidebar = page.getByRole("navigation", { name: "Main" });
  await sidebar.getByRole("link", { name: "Work", exact: true }).hover();
  await sidebar.getByRole("button", { name: "New project in Work" }).click();
  await page.keyboard.type("Shed");
  await sidebar.getByRole("link", { name: "Personal", exact: true }).click();
  await sidebar.getByRole("link", { name: "Shed" }).waitFor();
  await page.waitForURL("**/area/personal");
  await sidebar.getByRole("link", { name: "Work", exact: true }).hover();
  await sidebar.getByRole("button", { name: "New project in Work" }).click();
  await page.keyboard.type("Well");
  const finger = await page.context().newCDPSession(page);
  const { x, y } = (await sidebar.getByRole("link", { name: "Health", exact: true }).boundingBox())!;
  const touchPoints = [{ x: x + 9, y: y + 9 }];
  await finger.send("Input.dispatchTouchEvent", { type: "touchStart", touchPoints });
  await finger.send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] });
  await sidebar.getByRole("link", { name: "Well" }).waitFor();
  await page.waitForURL("**/area/health");
  await page.goBack();
  await page.goBack();
  await main.getByRole("link", { name: "Shed" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Rename" }).click();
  await page.keyboard.type("Greenhouse");
  await page.goForward();
  await sidebar.getByRole("link", { name: "Greenhouse" }).waitFor();
});
