import { plannerActions } from "../../server/app/actions/index.ts";
import { store } from "../../server/store/facade.ts";
import { db, localDbPath, tx } from "../../server/store/local/db.ts";
import { Connection } from "../../server/store/local/sqlite.ts";
import type { Measurements } from "../bench.ts";

const rows = (sql: string) => () => db().all(sql);

/** What is kept in memory doesn't count after this. */
function writeAsAnotherProcess(): void {
  otherProcess ??= new Connection(localDbPath());
  otherProcess.run("REPLACE INTO meta (key, value) VALUES ('bench', ?)", String(performance.now()));
}
let otherProcess: Connection | undefined;

const order = () =>
  db()
    .all<{ id: number }>("SELECT id FROM tasks WHERE project_id = 'project-0' ORDER BY sort_order, id")
    .map(({ id }) => id);

const measurements: Measurements = () => [
  {
    name: "all tasks, from the file",
    run: () => {
      writeAsAnotherProcess();
      return store.listTasks();
    },
    least: () => {
      writeAsAnotherProcess();
      return [db().all("SELECT * FROM tasks"), db().all("SELECT * FROM subtasks")];
    },
  },
  { name: "all tasks, again", run: () => store.listTasks(), least: rows("SELECT * FROM tasks") },
  {
    name: "one task",
    run: () => store.getTask(5000),
    least: rows("SELECT * FROM tasks WHERE id = 5000"),
  },
  {
    name: "a new title",
    run: () => store.updateTask(5000, { title: `New title ${performance.now()}` }),
    least: () => db().run("UPDATE tasks SET title = ? WHERE id = 5000", `New title ${performance.now()}`),
  },
  {
    name: "all tasks after a change",
    run: async () => {
      await store.updateTask(5000, { title: `New title ${performance.now()}` });
      await store.listTasks();
    },
    least: rows("SELECT * FROM tasks"),
  },
  {
    name: "a project's last task comes first",
    run: () => {
      const ids = order();
      return plannerActions.reorderTasksAction([ids.pop()!, ...ids]);
    },
    least: () =>
      tx(() => {
        for (const id of order()) db().run("UPDATE tasks SET sort_order = sort_order WHERE id = ?", id);
      }),
  },
  { name: "all sessions", run: () => store.listSessions(), least: rows("SELECT * FROM sessions") },
  { name: "whether anything changed", run: () => store.stateVersion(), least: rows("SELECT 1") },
];

export default measurements;
