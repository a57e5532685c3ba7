import { chmodSync, mkdirSync, mkdtempSync, realpathSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, sep } from "node:path";
import { vi } from "vitest";

const temp = tmpdir();

/** The path as Claude Code writes it, and as tests do, on Windows too. */
export const slashed = (path: string) => path.replaceAll(sep, "/");

/**
 * A computer of its own for a test: a folder with homes for both agents in it, and a way to put files there. Its
 * temporary folder is another one, as nobody's work is looked for in that.
 */
export function agentFiles() {
  const folder = realpathSync(mkdtempSync(join(temp, "agents-")));
  const places = {
    TMPDIR: join(folder, "tmp"),
    TEMP: join(folder, "tmp"),
    HOME: join(folder, "home"),
    USERPROFILE: join(folder, "home"),
    CLAUDE_CONFIG_DIR: join(folder, "claude"),
    CODEX_HOME: join(folder, "codex"),
    APPDATA: join(folder, "roaming"),
    LOCALAPPDATA: join(folder, "local"),
    ProgramFiles: join(folder, "programs"),
  };
  for (const [name, place] of Object.entries(places)) {
    mkdirSync(place, { recursive: true });
    vi.stubEnv(name, place);
  }
  return {
    folder,
    /** Writes a file, as JSON unless it is a text; answers its path. */
    write(path: string, content: unknown): string {
      const file = join(folder, path);
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(file, typeof content === "string" ? content : JSON.stringify(content));
      return file;
    },
    /** Writes a program that runs the lines of shell script. */
    program(path: string, script: string): string {
      const file = this.write(path, `#!/bin/sh\n${script}\n`);
      chmodSync(file, 0o700);
      return file;
    },
  };
}
