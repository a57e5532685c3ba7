import { writeSync } from "node:fs";
import { tx } from "./db.ts";
import { Connection } from "./sqlite.ts";
import { addSubtask, createTask } from "./tasks.ts";

/**
 * Writes to the store until it is killed, and says on its output which tasks are safe. Given a number, it kills
 * itself at that statement: the first hundred or so belong to the first start.
 */
let left = Number(process.argv[2]);
const run = Connection.prototype.run;
Connection.prototype.run = function (...statement) {
  if (--left === 0) process.kill(process.pid, "SIGKILL");
  return run.apply(this, statement);
};

while (true) {
  const task = createTask({ title: "Written", areaId: "work" });
  tx(() => {
    addSubtask(task.id, "Both");
    addSubtask(task.id, "or none");
  });
  writeSync(1, `${task.id}\n`);
}
