import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";

const NAME = "tavrenly-tests-";

/** All temporary folders of a run lie in one that goes with it, so no test has to remove its own. */
export default function useTempFolder() {
  // Unit and browser tests share it: in a folder within the folder the browser's socket has too long a path to open.
  if (basename(tmpdir()).startsWith(NAME)) return;
  const folder = mkdtempSync(join(tmpdir(), NAME));
  for (const name of ["TMPDIR", "TEMP", "TMP"]) process.env[name] = folder;
  // Tests start hundreds of processes that load the same files; so each is compiled once.
  process.env.NODE_COMPILE_CACHE = join(folder, "compiled");
  // The local cloud service's database is made by the first test that needs it.
  process.env.CLOUD_DATABASE = join(folder, "cloud-database");
  return () => {
    try {
      rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
    } catch {
      // Windows keeps what an ending process still holds. That is no fault of the tests.
    }
  };
}
