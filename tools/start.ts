import { addStandIns } from "../platform/path.ts";
import { buildWhenChanged } from "./build.ts";

/** `npm start`: the planner's server in this process, built first when its sources changed. */
export default async function start() {
  await buildWhenChanged();
  addStandIns();
  await import("../server/main.ts");
}
