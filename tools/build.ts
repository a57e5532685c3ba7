import { createHash } from "node:crypto";
import { globSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join, relative } from "node:path";
import { runPackage } from "./packages.ts";

const root = join(import.meta.dirname, "..");
const built = join(root, "server/.next");
export const stamp = join(built, "sources.sha256");

/** `npm run build`: builds the server's pages, changed or not. */
export default async function build() {
  const sources = sourcesDigest();
  rmSync(stamp, { force: true });
  console.log("Building the pages.");
  mkdirSync(built, { recursive: true });
  const { succeeded, output } = await runPackage(["next/dist/bin/next", "build", join(root, "server")], {
    quiet: true,
    // On a build server the framework leaves a folder where it was started.
    cwd: built,
    env: { NODE_ENV: "production", NEXT_TELEMETRY_DISABLED: "1" },
  });
  if (!succeeded) {
    // It would keep the failure, also once its cause is gone.
    rmSync(join(built, "cache"), { recursive: true, force: true });
    console.error(output);
    process.exit(1);
  }
  writeFileSync(stamp, sources);
}

export async function buildWhenChanged() {
  if (builtSources() !== sourcesDigest()) await build();
}

function builtSources() {
  try {
    return readFileSync(stamp, "utf8");
  } catch {
    return null;
  }
}

function sourcesDigest() {
  // On Windows the built pages find the database driver by its full path.
  const digest = createHash("sha256").update(root);
  const files = globSync(["{server,ui}/**/*", "package*.json", "tsconfig.json"], {
    cwd: root,
    withFileTypes: true,
    exclude: ({ name }) => /^(\.next|data)$/.test(name),
  });
  const paths = files
    .filter((file) => file.isFile() && !/^next-env\.d\.ts$|\.(test|testing)\.tsx?$/.test(file.name))
    .map((file) => join(file.parentPath, file.name));
  for (const path of paths.sort()) digest.update(relative(root, path)).update(readFileSync(path));
  return digest.digest("hex");
}
