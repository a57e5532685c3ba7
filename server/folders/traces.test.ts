import { utimesSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { agentFiles } from "../agents/agent-files.testing.ts";
import { ignoredFolder, workRoot, workTraces } from "./traces.ts";

const DAY = new Date("2026-03-05T10:00:00Z");
const LATER = new Date("2026-03-06T10:00:00Z");
let files: ReturnType<typeof agentFiles>;

beforeEach(() => {
  files = agentFiles();
});

const at = (path: string) => join(files.folder, "home", path);

function write(path: string, content: unknown, changed = DAY): void {
  utimesSync(files.write(path, content), changed, changed);
}

test("what the agents and their apps remember tells where they worked, and damaged files tell nothing", async () => {
  write("codex/.codex-global-state.json", {
    "local-projects": {
      one: { rootPaths: ["/code/app", "/code/second"], updatedAt: DAY.toISOString(), name: "My app" },
      two: { rootPaths: [], updatedAt: 1 },
      three: { rootPaths: ["/code/undated"], updatedAt: "some day" },
    },
  });
  write("roaming/Claude/claude-code-sessions/a/b/local_1.json", {
    cwd: "/w/x",
    originCwd: "/code/x",
    createdAt: 5,
  });
  write("roaming/Claude/claude-code-sessions/a/b/local_2.json", {
    cwd: "/code/y",
    createdAt: 5,
    lastActivityAt: 7,
  });
  write("roaming/Claude/claude-code-sessions/a/b/local_3.json", "{");
  write("roaming/Claude/claude-code-sessions/a/local_4.json", { cwd: "/code/too-high" });
  write("claude/.claude.json", { projects: { "/code/my.app": {}, "/code/new": {} } });
  write("claude/projects/-code-my-app/1.jsonl", "{}", LATER);
  write("claude/projects/-code-my-app/2.jsonl", "{}");
  write(
    "codex/config.toml",
    String.raw`[projects."C:\\code\\app"]
trust_level = "trusted"
[projects.'C:\code\other']
[projects."C:\code"]
[profiles.'C:\code']`,
  );
  const started = (payload: object) => `${JSON.stringify({ type: "session_meta", payload })}\n`;
  const sessions = "codex/sessions/2026/03/05/rollout";
  write(`${sessions}-1.jsonl`, started({ cwd: "/code/cli", source: "cli", text: "é".repeat(5000) }));
  write(`${sessions}-2.jsonl`, started({ cwd: "/code/app", originator: "Codex Desktop", source: "vscode" }));
  write(`${sessions}-3.jsonl`, started({ cwd: "/code/run", source: "exec" }));
  write(`${sessions}-4.jsonl`, started({ cwd: "/code/sub", source: { subagent: "review" } }));
  write(`${sessions}-5.jsonl`, "{}");

  const at = DAY.getTime();
  expect(await workTraces()).toEqual([
    { folder: "/code/app", source: "codex-app", at, name: "My app" },
    { folder: "/code/undated", source: "codex-app", at: 0, name: "" },
    { folder: "/code/y", source: "claude-app", at: 7 },
    { folder: "/code/x", source: "claude-app", at: 5 },
    { folder: "/code/my.app", source: "claude-cli", at: LATER.getTime() },
    { folder: "/code/new", source: "claude-cli", at: 0 },
    { folder: String.raw`C:\code\app`, source: "codex-cli", at: 0 },
    { folder: String.raw`C:\code\other`, source: "codex-cli", at: 0 },
    { folder: "/code/app", source: "codex-app", at },
    { folder: "/code/cli", source: "codex-cli", at },
  ]);
});

test("work in a worktree or deep in a repository is work on the repository", () => {
  write("home/.git/HEAD", "the home folder's own, for its settings");
  write("home/code/app/.git/worktrees/side/commondir", "../..\n");
  write("home/code/side/.git", `gitdir: ${at("code/app/.git/worktrees/side")}\n`);
  const roots = {
    "code/app/src/deep": "code/app",
    "code/app/.claude/worktrees/fix-1/src": "code/app",
    "code/side/src": "code/app",
    "notes/2026": "notes/2026",
  };
  for (const [folder, root] of Object.entries(roots)) expect(workRoot(at(folder))).toBe(at(root));
});

test("folders that hold a bit of everything, or what programs keep for themselves, are nobody's project", () => {
  const ignored = [
    "",
    "Documents",
    "downloads",
    "../tmp/x",
    ".claude/worktrees",
    ".codex",
    "Documents/Codex/a",
    "../roaming/Ombrisk/data/workspaces/dev-1",
    "x/claude/scratch-workspaces/1",
  ];
  const offered = ["Documents/shop", "Desktop/shop", "../tmp-2", "claude", "claude/scratch"];
  for (const path of ignored) expect(ignoredFolder(at(path)), path).toBe(true);
  for (const path of offered) expect(ignoredFolder(at(path)), path).toBe(false);
  expect(ignoredFolder("/")).toBe(true);
});
