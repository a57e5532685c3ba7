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
const SECOND = display(2, -1366, 120, 1366, 728);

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
});
