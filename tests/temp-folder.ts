import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** All temporary folders of a run lie in one that goes with it, so no test has to remove its own. */
export default function useTempFolder() {
  const folder = mkdtempSync(join(tmpdir(), "tavrenly-tests-"));
  for (const name of ["TMPDIR", "TEMP", "TMP"]) process.env[name] = folder;
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
}
