import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { globSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join, relative } from "node:path";

const root = join(import.meta.dirname, "..");
const stamp = join(root, "server/.next/sources.sha256");

/** `npm run build`: builds the server's pages, changed or not. */
export default function build() {
  const sources = sourcesDigest();
  rmSync(stamp, { force: true });
  const next = join(root, "node_modules/next/dist/bin/next");
  const { status } = spawnSync(process.execPath, [next, "build", "server"], {
    cwd: root,
    stdio: "inherit",
    env: { ...process.env, NODE_ENV: "production", NEXT_TELEMETRY_DISABLED: "1" },
  });
  if (status !== 0) process.exit(status ?? 1);
  writeFileSync(stamp, sources);
}

export function buildWhenChanged() {
  if (builtSources() !== sourcesDigest()) build();
}

function builtSources() {
  try {
    return readFileSync(stamp, "utf8");
  } catch {
    return null;
  }
}

function sourcesDigest() {
  const digest = createHash("sha256");
  const files = globSync(["{server,ui}/**/*", "package*.json", "tsconfig.json"], {
    cwd: root,
    withFileTypes: true,
    exclude: ({ name }) => /^(\.next|data|next-env\.d\.ts|.*\.test\.tsx?)$/.test(name),
  });
  const paths = files.filter((file) => file.isFile()).map((file) => join(file.parentPath, file.name));
  for (const path of paths.sort()) digest.update(relative(root, path)).update(readFileSync(path));
  return digest.digest("hex");
}
