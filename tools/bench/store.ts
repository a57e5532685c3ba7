import { db } from "../../server/store/db.ts";
import { store } from "../../server/store/facade.ts";
import type { Measurements } from "../bench.ts";

const rows = (sql: string) => () => db().all(sql);

const measurements: Measurements = () => [
  { name: "all tasks", run: () => store.listTasks(), least: rows("SELECT * FROM tasks") },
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
  { name: "all sessions", run: () => store.listSessions(), least: rows("SELECT * FROM sessions") },
  { name: "whether anything changed", run: () => store.stateVersion(), least: rows("SELECT 1") },
];

export default measurements;
