import { browserProgram } from "../tools/browser-program.ts";
import { buildWhenChanged } from "../tools/build.ts";

/** Once for all test files, also when only one of them is run by hand. */
export default async function prepare() {
  browserProgram();
  await buildWhenChanged();
}
