/* not translated */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { onTestFinished, vi } from "vitest";
import type { Start } from "../../platform/record.ts";
import { putStandInsFirst } from "../../platform/stand-ins.testing.ts";
import { agentFiles } from "../agents/agent-files.testing.ts";
import { updateDevice } from "../device/config.ts";
import { processWide } from "../process/process-wide.ts";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.testing.ts";

/** A computer with a new plan and both agents for a test, which sees what was started on it. */
export function agentsComputer() {
  const files = agentFiles();
  freshStart({ folder: files.folder });
  updateDevice({ withoutAccount: true });
  // As before the server first looked for the agents.
  Object.assign(
    processWide("agent-tools", () => ({})),
    { report: null, checkedAt: null },
  );
  putStandInsFirst("agents", "windows");
  vi.stubEnv("TAVRENLY_STAND_INS", files.folder);
  onTestFinished(() => {
    vi.unstubAllEnvs();
  });

  const read = (path: string) => JSON.parse(readFileSync(join(files.folder, path), "utf8"));
  const linesOf = (path: string) =>
    existsSync(join(files.folder, path))
      ? readFileSync(join(files.folder, path), "utf8")
          .trim()
          .split("\n")
          .map((line) => JSON.parse(line))
      : [];
  const started = (program: string): Start[] =>
    linesOf("started.jsonl").filter(
      (start) => start.program === program && !["--version", "agents"].includes(start.args[0]!),
    );

  return {
    ...files,
    read,
    started,
    /** What agents got to hear from one tool or hook. */
    heard: (from: string): string[] =>
      linesOf("heard.jsonl")
        .filter((answer) => answer.from === from)
        .map(({ answer }) => answer),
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
