/* not translated */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { onTestFinished, vi } from "vitest";
import { pathWith } from "../../platform/path.ts";
import type { Start } from "../../platform/record.ts";
import { agentFiles } from "../agents/agent-files.testing.ts";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.testing.ts";

/** A computer with a new plan and both agents for a test, which sees what was started on it. */
export function agentsComputer() {
  const files = agentFiles();
  freshStart({ folder: files.folder });
  vi.stubEnv("PATH", pathWith("agents", "windows"));
  vi.stubEnv("TAVRENLY_STAND_INS", files.folder);
  onTestFinished(() => {
    vi.unstubAllEnvs();
  });

  const started = (program: string): Start[] => {
    try {
      const lines = readFileSync(join(files.folder, "started.jsonl"), "utf8").trim().split("\n");
      return lines.map((line) => JSON.parse(line)).filter((start) => start.program === program);
    } catch {
      return [];
    }
  };

  return {
    ...files,
    started,
    /** The latest start of the program, once there were so many. */
    async start(program: string, count = 1): Promise<Start> {
      return vi.waitFor(
        () => {
          const starts = started(program);
          if (starts.length < count) throw new Error(`${program} was started ${starts.length} times`);
          return starts.at(-1)!;
        },
        { timeout: 30_000, interval: 50 },
      );
    },
    /** What the user reads of a session. */
    async events(sessionId: string): Promise<string[]> {
      return (await store.sessionEvents(sessionId)).map(({ kind, text }) => `${kind}: ${text}`);
    },
  };
}
