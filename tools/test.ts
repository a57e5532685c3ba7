import { buildWhenChanged } from "./build.ts";
import { runPackage } from "./packages.ts";

const CHECKS = {
  types: ["typescript/bin/tsc", "--noEmit"],
  lint: ["@biomejs/biome/bin/biome", "check", "--error-on-warnings", "."],
  "unused code": ["knip/bin/knip.js"],
};

/** `npm test`: the whole proof. With arguments, such as a file's name, it runs only those tests. */
export default async function test(args: string[]) {
  const checks = args.length > 0 ? [] : Object.entries(CHECKS).map(([name, command]) => check(name, command));
  await buildWhenChanged();
  const tests = await runPackage(["vitest/vitest.mjs", "run", ...args]);
  const problems = (await Promise.all(checks)).filter((problem) => problem !== null);
  for (const problem of problems) console.error(problem);
  if (!tests.succeeded || problems.length > 0) process.exitCode = 1;
}

async function check(name: string, command: string[]): Promise<string | null> {
  const { succeeded, output } = await runPackage(command, { quiet: true });
  return succeeded ? null : `The check of ${name} failed.\n${output}`;
}
