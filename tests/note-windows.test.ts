import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { actionsOf, agentOf, type DesktopApp, startDesktop } from "./desktop-app.ts";

const display = (id: number, x: number, y: number, width: number, height: number) => {
  const workArea = { x, y, width, height };
  return {
    id,
    label: `Screen ${id}`,
    bounds: { ...workArea, height: height + 40 },
    workArea,
    scaleFactor: 1,
  };
};
const MAIN = display(1, 0, 0, 1920, 1040);
const SECOND = { ...display(2, -1366, 120, 1366, 728), scaleFactor: 1.25 };

const notesOf = async ({ see }: DesktopApp) =>
  (await see()).windows.filter(({ url }) => url.includes("/floating/task/")).sort((a, b) => a.id - b.id);

test("an agent floats a task on a display that is remembered", async () => {
  const desktop = await startDesktop();
  await desktop.press({ do: "set", settings: { displays: [MAIN, SECOND] } });
  const page = await desktop.planner();
  const act = actionsOf(page);
  for (const title of ["One", "Two"]) await act("createTaskAction", { title });
  const agent = await agentOf(page);
  const call = async (name: string, given = {}) =>
    JSON.stringify((await agent.callTool({ name, arguments: given })).content);
  await expect.poll(() => call("list_task_note_displays")).toContain("Screen 2");
  expect(await call("show_task_note", { task: "INB-1" })).toContain("Ask the user which display to use");
  await call("show_task_note", { task: "INB-1", display: "2", remember: true });
  await expect.poll(() => call("list_task_note_displays")).toContain(": opened");
  await call("show_task_note", { task: "INB-2" });
  await expect
    .poll(() => notesOf(desktop))
    .toMatchObject([
      { visible: true, opacity: 1, alwaysOnTop: true, bounds: { x: -376, y: 136, width: 360, height: 280 } },
      { visible: true, opacity: 1, bounds: { x: -748 } },
    ]);

  // The key of the plus enlarges the planner alone, and a new taskbar has no buttons for the notes either.
  await desktop.press({ do: "press", keys: "Ctrl+=" });
  await desktop.press({ do: "restart Explorer" });
  const { windows } = await desktop.see();
  expect(windows.map(({ id, zoom, inTaskbar }) => [id === 1, zoom > 1, inTaskbar])).toEqual([
    [true, true, true],
    [false, false, false],
    [false, false, false],
  ]);

  const change = (wanted: object) =>
    page.evaluate(
      (wanted) =>
        tavrenlyDesktop!.setTaskNoteLayout!({ displayId: "1", ...wanted }).then((answer) => answer?.ok),
      wanted,
    );
  expect([await change({ settings: { animation: "none" } }), await change({ move: true })]).toEqual([
    true,
    true,
  ]);
  const size = { width: 360, height: 280 };
  expect((await notesOf(desktop)).map(({ bounds }) => bounds)).toEqual([
    { x: 1544, y: 16, ...size },
    { x: 1172, y: 16, ...size },
  ]);
});

/** A computer whose only display enlarges by a half. Windows has given it this id for now. */
const enlarging = (id: number, more = {}) => ({
  TAVRENLY_STAND_IN_SETTINGS: JSON.stringify({ displays: [{ ...MAIN, id, scaleFactor: 1.5 }], ...more }),
});

test("notes stand where their user left them, also after the next start, and a closed one stays away", async () => {
  const desktop = await startDesktop({ env: enlarging(4711) });
  const page = await desktop.planner();
  for (const title of ["One", "Two", "Three"]) await actionsOf(page)("createTaskAction", { title });
  const toggle = (planner: typeof page) => planner.evaluate(() => tavrenlyDesktop!.toggleTaskNotes!());
  const places = async (app: DesktopApp) =>
    (await notesOf(app)).map(({ bounds, visible, opacity }) => {
      const size = `${bounds.width} × ${bounds.height}`;
      return visible && [bounds.x, bounds.y, size, opacity];
    });

  expect(await toggle(page)).toMatchObject({ ok: true, count: 3 });
  const row = [1544, 1172, 800].map((x) => [x, 16, "360 × 280", 1]);
  await expect.poll(() => places(desktop)).toEqual(row);
  const [first, , third] = await notesOf(desktop);
  await desktop.press({ do: "drag", window: first!.id, to: { x: 301, y: 422 } });
  await desktop.press({ do: "drag", window: third!.id, to: { x: 907, y: 633 } });
  const saved = () => readFileSync(join(desktop.folder, "Roaming/Ombrisk/window-state.json"), "utf8");
  await expect.poll(() => saved().match(/"\d+:\d{4}-/g)).toHaveLength(2);
  await desktop.press({ do: "close", window: 1 });
  expect(await places(desktop)).toEqual([false, false, false]);
  await desktop.quit();

  const next = await startDesktop({ folder: desktop.folder, env: enlarging(815, { tellsReady: false }) });
  const planner = await next.planner();
  await toggle(planner);
  const left = [[301, 422, "360 × 280", 1], row[1], [907, 633, "360 × 280", 1]];
  await expect.poll(() => places(next)).toEqual(left);

  const card = planner
    .context()
    .pages()
    .find((one) => one.url().includes("/floating/task/2?"))!;
  // Only the planner asks over its window.
  expect(await card.evaluate(() => tavrenlyDesktop!.confirm!("Delete INB-1?"))).toBe(false);
  expect(await card.evaluate(() => tavrenlyDesktop!.closeTaskNote!())).toBe(true);
  expect(await toggle(planner)).toEqual({ count: 2, visible: false });
  expect(await toggle(planner)).toEqual({ count: 2, visible: true });
  // Without it the others are arranged anew.
  await expect.poll(() => places(next)).toEqual(row.slice(0, 2));
});

test("all open tasks float on the screen that their user chooses, and each follows its task", async () => {
  const desktop = await startDesktop();
  await desktop.press({ do: "set", settings: { displays: [MAIN, SECOND] } });
  const page = await desktop.planner();
  const act = actionsOf(page);
  for (let number = 1; number <= 14; number++) await act("createTaskAction", { title: `Task ${number}` });
  await page.getByRole("button", { name: "Show task notes" }).click();
  await page.getByRole("button", { name: "Use screen 2" }).click();
  const dialog = page.getByRole("dialog");
  await dialog.getByText("This screen fits 12 readable notes.").waitFor();
  // The page reads its data again, which must not take the question back.
  await act("createTaskAction", { title: "Another" });
  const inbox = (open: number) => page.locator("a[href='/inbox']", { hasText: String(open) });
  await inbox(15).waitFor();
  await dialog.getByRole("button", { name: "Show notes" }).click();
  await page.getByText("Opened 12 of 14 notes. This display has no room").waitFor();
  const shown = async () => (await notesOf(desktop)).filter(({ opacity }) => opacity === 1);
  // A busy machine needs a while for so many windows.
  await expect.poll(shown, { timeout: 80_000 }).toHaveLength(12);
  const first = async () => (await shown())[0]?.bounds;
  await expect.poll(first).toEqual({ x: -340, y: 136, width: 324, height: 224 });

  const card = page
    .context()
    .pages()
    .find((one) => one.url().includes("/floating/task/1?"))!;
  const asked: string[] = [];
  card.on("request", (request) => asked.push(new URL(request.url()).pathname));
  await act("updateTaskAction", 1, { title: "Renamed" });
  await card.getByRole("heading", { name: "Renamed" }).waitFor();
  expect(asked).not.toContain("/api/state");
  await card.getByRole("button", { name: "Mark as done" }).click();
  await inbox(14).waitFor();
});
