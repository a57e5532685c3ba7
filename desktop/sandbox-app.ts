import { readdirSync, statSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { removeLeftovers } from "../server/device/protected-files.ts";

/**
 * The packaged Windows app that this process was started from, if any. Such apps keep a copy of the application-data
 * folder of their own for all that they start, under the paths that everybody else sees: only a file's number tells.
 */
export function sandboxApp(profile: string, localData: string | undefined): string | null {
  if (!localData) return null;
  const packages = join(localData, "Packages");
  const probe = join(profile, `sandbox-probe-${process.pid}`);
  try {
    const names = readdirSync(packages);
    writeFileSync(probe, "");
    const written = fileNumber(probe);
    const redirected = (name: string) =>
      join(packages, name, "LocalCache", "Roaming", basename(profile), basename(probe));
    const host = names.find((name) => written && fileNumber(redirected(name)) === written);
    return host?.split("_")[0] ?? null;
  } catch {
    return null;
  } finally {
    removeLeftovers([probe]);
  }
}

function fileNumber(path: string): string | null {
  try {
    // Windows has numbers that only a big integer holds.
    const { dev, ino } = statSync(path, { bigint: true });
    return `${dev}:${ino}`;
  } catch {
    return null;
  }
}
