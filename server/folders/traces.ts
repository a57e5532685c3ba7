import { homedir, tmpdir } from "node:os";
import { dirname, join, parse, resolve } from "node:path";
import { claudeConfig } from "../agents/config-files.ts";
import {
  claudeAppSessions,
  claudeTranscripts,
  codexConfigFile,
  codexDir,
  codexTranscripts,
  recordIn,
  roamingDir,
  textIn,
} from "../agents/places.ts";
import { filesBelow, startOf } from "../agents/transcripts.ts";
import { workspacesDir } from "../device/data-dir.ts";
import { inside, isDataDir, keyOf, safeStat } from "../device/folders.ts";
import { mainCheckout } from "../device/repository.ts";
import { readJson, recordOf } from "../domain/json.ts";
import type { Harness } from "../domain/types.ts";

/** A sign that an agent worked in a folder: when (0 if unknown), and what its app calls the folder. */
export type WorkTrace = { folder: string; source: Harness; at: number; name?: string };

/** What the agents on this computer remember of their work. */
export async function workTraces(): Promise<WorkTrace[]> {
  return [
    ...codexAppProjects(),
    ...(await inClaudeApp()),
    ...(await inClaude()),
    ...codexProjects(),
    ...(await inCodex()),
  ];
}

function codexAppProjects(): WorkTrace[] {
  const state = recordIn(join(codexDir(), ".codex-global-state.json"));
  return Object.values(recordOf(state?.["local-projects"]) ?? {}).flatMap((value) => {
    const { rootPaths, updatedAt, name } = recordOf(value) ?? {};
    const folder = Array.isArray(rootPaths) ? rootPaths[0] : null;
    return traceOf(folder, "codex-app", timeOf(updatedAt), name);
  });
}

async function inClaudeApp(): Promise<WorkTrace[]> {
  const traces: WorkTrace[] = [];
  for await (const { path, name, level } of filesBelow(claudeAppSessions(), 2)) {
    if (level < 2 || !/^local_.*\.json$/.test(name)) continue;
    const { originCwd, cwd, lastActivityAt, createdAt } = recordIn(path) ?? {};
    traces.push(...traceOf(originCwd || cwd, "claude-app", timeOf(lastActivityAt) || timeOf(createdAt)));
  }
  return traces;
}

async function inClaude(): Promise<WorkTrace[]> {
  const traces: WorkTrace[] = [];
  for (const folder of Object.keys(recordOf(claudeConfig()?.projects) ?? {})) {
    const transcripts = join(claudeTranscripts(), folder.replace(/[^a-zA-Z0-9]/g, "-"));
    let at = 0;
    for await (const { path, name } of filesBelow(transcripts, 0)) {
      if (name.endsWith(".jsonl")) at = Math.max(at, changedAt(path));
    }
    traces.push({ folder, source: "claude-cli", at });
  }
  return traces;
}

function codexProjects(): WorkTrace[] {
  const headers = /^\[projects\.(?:'([^']*)'|("(?:[^"\\]|\\.)*"))\]/gm;
  return [...(textIn(codexConfigFile()) ?? "").matchAll(headers)].flatMap(([, plain, quoted]) =>
    traceOf(plain ?? readJson(quoted), "codex-cli", 0),
  );
}

async function inCodex(): Promise<WorkTrace[]> {
  const traces: WorkTrace[] = [];
  for await (const { path, name, level } of filesBelow(codexTranscripts(), 3)) {
    if (level < 3 || !/^rollout-.*\.jsonl$/.test(name)) continue;
    const start = startOf(path, 4096);
    // Nobody sat in front of these: another program ran them.
    if (/"source":(?:"exec"|\{)/.test(start)) continue;
    const folder = readJson(/"cwd":("(?:[^"\\]|\\.)*")/.exec(start)?.[1]);
    const source = start.includes('"originator":"Codex Desktop"') ? "codex-app" : "codex-cli";
    traces.push(...traceOf(folder, source, changedAt(path)));
  }
  return traces;
}

function traceOf(folder: unknown, source: Harness, at: number, name?: unknown): WorkTrace[] {
  if (typeof folder !== "string") return [];
  return [{ folder, source, at, ...(typeof name === "string" && { name }) }];
}

function timeOf(value: unknown): number {
  const time = typeof value === "string" ? Date.parse(value) : value;
  return Number.isFinite(time) ? (time as number) : 0;
}

const changedAt = (file: string) => safeStat(file)?.mtime.getTime() ?? 0;

/**
 * The folder that work in this one belongs to: the main working copy of its repository, never a worktree that an
 * agent made; without a repository the folder itself.
 */
export function workRoot(folder: string): string {
  const start = resolve(
    /^(.*?[\\/])\.(?:claude|codex)[\\/]worktrees(?:[\\/]|$)/i.exec(folder)?.[1] ?? folder,
  );
  const home = keyOf(homedir());
  let looked = start;
  for (let left = 12; left > 0 && looked !== dirname(looked); left--) {
    if (safeStat(join(looked, ".git"))) return mainCheckout(looked);
    if (isDataDir(looked)) break;
    looked = dirname(looked);
    if (keyOf(looked) === home) break;
  }
  return start;
}

/** Whether the folder holds a bit of everything, or what programs keep for themselves: no project of anybody. */
export function ignoredFolder(folder: string): boolean {
  const key = keyOf(folder);
  const home = homedir();
  const broad = [
    home,
    join(home, "Documents"),
    join(home, "Desktop"),
    join(home, "Downloads"),
    parse(resolve(folder)).root,
  ];
  const own = [
    tmpdir(),
    join(home, ".claude"),
    join(home, ".codex"),
    join(home, "Documents", "Codex"),
    workspacesDir(),
    join(roamingDir(), "Ombrisk", "data", "workspaces"),
  ];
  return (
    broad.some((one) => key === keyOf(one)) ||
    own.some((one) => key === keyOf(one) || inside(key, keyOf(one))) ||
    /[\\/]claude[\\/]scratch-workspaces[\\/]/i.test(folder)
  );
}
