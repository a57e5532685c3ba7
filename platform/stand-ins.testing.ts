import { TestRunner, vi } from "vitest";
import { pathWith } from "./path.ts";

/**
 * For a test that watches what the planner starts. Windows starts its own programs, which no script can take the place
 * of: there the test is left out.
 */
export function putStandInsFirst(...names: Parameters<typeof pathWith>): void {
  if (process.platform === "win32") TestRunner.getCurrentTest()!.context.skip("Windows has its own programs");
  vi.stubEnv("PATH", pathWith(...names));
}
