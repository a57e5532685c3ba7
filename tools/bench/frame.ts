import { plannerActions } from "../../server/app/actions/index.ts";
import { shellData } from "../../server/app/data/shell.ts";
import { db } from "../../server/store/local/db.ts";
import type { Measurements } from "../bench.ts";

const measurements: Measurements = async (app) => {
  const page = await app.open("/today");
  const painted = () => page.evaluate(() => new Promise(requestAnimationFrame));
  const answer = (path: string) => async () => (await app.request(path)).text();
  const rows = () => db().all("SELECT status, area_id, project_id, due_date, planned_date FROM tasks");
  return [
    { name: "the frame around a page", run: shellData, least: rows },
    {
      name: "the same after a task is ticked",
      run: async () => {
        await plannerActions.updateTaskAction(9000, { status: "done" });
        await plannerActions.updateTaskAction(9000, { status: "todo" });
        await shellData();
      },
      least: rows,
    },
    {
      name: "the command palette opens and closes",
      run: async () => {
        for (const _ of ["open", "close"]) {
          await page.keyboard.press("Control+k");
          await painted();
        }
      },
      least: async () => {
        for (const _ of ["open", "close"]) {
          await page.keyboard.press("Shift");
          await painted();
        }
      },
    },
    { name: "the command palette's tasks", run: answer("/api/palette"), least: answer("/api/health") },
  ];
};

export default measurements;
