import { noRows } from "../records/plan.ts";
import { takeIn } from "./copies.ts";
import { Connection } from "./sqlite.ts";

/** Puts another plan in the place of this computer's, and is killed right before or after that is stored. */
const [, , when, folder] = process.argv;
const run = Connection.prototype.run;
Connection.prototype.run = function (sql, ...values) {
  const isStored = sql === "COMMIT" && this.one("SELECT 1 FROM areas WHERE id = 'new'") !== undefined;
  if (isStored && when === "before") process.kill(process.pid, "SIGKILL");
  const result = run.call(this, sql, ...values);
  if (isStored) process.kill(process.pid, "SIGKILL");
  return result;
};

const plan = { ...noRows(), areas: [{ id: "new", name: "New", key: "NEW", color: "#123456" }] };
const bindings = { folders: {}, areaFolders: { new: folder! }, taskFolders: {}, servers: {} };
takeIn({ plan, bindings, settings: {}, preferences: [] });
