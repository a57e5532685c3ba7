import { buildAppWhenChanged } from "../tools/app.ts";
import { browserProgram } from "../tools/browser-program.ts";

/** Once for all test files, also when only one of them is run by hand. */
export default async function prepare() {
  browserProgram();
  await buildAppWhenChanged();
}
