import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { vi } from "vitest";

const temp = tmpdir();

/**
 * A new home folder for agents and planner. The system's temporary folder, whose content discovery passes over,
 * moves into it.
 */
export function newHome() {
  const folder = realpathSync(mkdtempSync(join(temp, "home-")));
  const places = { HOME: folder, USERPROFILE: folder, TMPDIR: join(folder, "tmp") };
  for (const [name, value] of Object.entries(places)) vi.stubEnv(name, value);
  for (const name of ["CODEX_HOME", "CLAUDE_CONFIG_DIR", "APPDATA"]) vi.stubEnv(name, undefined);
  mkdirSync(places.TMPDIR);
  return {
    at: (path: string) => join(folder, path),
    write(path: string, content: unknown): string {
      const file = join(folder, path);
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(file, typeof content === "string" ? content : JSON.stringify(content));
      return file;
    },
  };
}
