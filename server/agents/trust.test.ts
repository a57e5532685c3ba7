import { spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { agentFiles, slashed } from "./agent-files.testing.ts";
import { configFile as claudeConfigFile, trustCheck, trust as trustForClaude } from "./claude/settings.ts";
import { configFile as codexConfigFile, trust as trustForCodex } from "./codex/settings.ts";

let files: ReturnType<typeof agentFiles>;

beforeEach(() => {
  files = agentFiles();
});
afterEach(() => vi.unstubAllEnvs());

const folder = (...path: string[]) => {
  const made = join(files.folder, ...path);
  mkdirSync(made, { recursive: true });
  return made;
};
const trust = (...folders: string[]) =>
  files.write("claude/.claude.json", {
    projects: Object.fromEntries(folders.map((path) => [path, { hasTrustDialogAccepted: true }])),
  });

test("Claude Code asks unless the folder or one above it in its repository is trusted", () => {
  const repository = folder("Code", "app");
  const inside = folder("Code", "app", "src");
  const plain = folder("Notes", "2026");
  // Nobody knows before it has a configuration.
  expect(trustCheck()(inside)).toBe(false);
  trust(slashed(dirname(plain)).toUpperCase(), files.folder.replaceAll("/", "\\"));
  expect(trustCheck()(plain)).toBe(false);
  expect(trustCheck()(inside)).toBe(true);
  trust(slashed(dirname(repository)));
  expect(trustCheck()(inside)).toBe(false);
  folder("Code", "app", ".git");
  expect(trustCheck()(inside)).toBe(true);
  trust(slashed(repository));
  expect(trustCheck()(inside)).toBe(false);
});

test("trusting a folder changes nothing else in Claude Code's configuration", () => {
  const app = folder("app");
  const link = join(files.folder, "link");
  symlinkSync(app, link, "junction");
  expect(trustForClaude(app)).toBe(false);

  const before = `{\n\t"userID": 12345678901234567890,\n\t"projects": {\n\t\t"${slashed(link)}": {\n\t\t\t"history": [\n\t\t\t\t1.0\n\t\t\t]\n\t\t}\n\t},\n\t"last": "ż"\n}\n`;
  chmodSync(files.write("claude/.claude.json", before), 0o640);
  const { mode } = statSync(claudeConfigFile());
  expect(trustForClaude(link)).toBe(true);
  const trusted = '"hasTrustDialogAccepted": true\n\t\t}';
  expect(readFileSync(claudeConfigFile(), "utf8")).toBe(
    before.replace(
      "\n\t\t\t]\n\t\t}",
      `\n\t\t\t],\n\t\t\t${trusted},\n\t\t"${slashed(app)}": {\n\t\t\t${trusted}`,
    ),
  );
  expect(statSync(claudeConfigFile()).mode).toBe(mode);
  expect(trustForClaude(link)).toBe(false);
  files.write("claude/.claude.json", "{ broken");
  expect(trustForClaude(folder("other"))).toBe(false);
});

test("a configuration that its agent writes all the time is never torn", async () => {
  const file = trust();
  const agent = spawn(process.execPath, [
    "-e",
    `const fs = require("node:fs"), file = ${JSON.stringify(file)};
     for (let writes = 0; ; writes++) {
       const config = JSON.parse(fs.readFileSync(file, "utf8"));
       fs.writeFileSync(file + ".own", JSON.stringify({ ...config, writes }));
       fs.renameSync(file + ".own", file);
       if (writes === 0) console.log("begun");
     }`,
  ]);
  await once(agent.stdout, "data");
  for (let index = 0; index < 30; index++) {
    trustForClaude(folder(`app-${index}`));
    expect(JSON.parse(readFileSync(file, "utf8"))).toHaveProperty("writes");
  }
  // It has met no torn file either.
  expect(agent.exitCode).toBeNull();
  agent.kill();
  await once(agent, "close");
  expect(readdirSync(dirname(file)).filter((name) => name.includes("tavrenly"))).toEqual([]);
});

test("Codex trusts the whole repository, once, and a file it can't take a table in stays", () => {
  const repository = folder("app");
  folder("app", ".git");
  const inside = folder("app", "src");
  expect(trustForCodex(inside)).toBe(false);
  const table = `[projects.${JSON.stringify(repository)}]\ntrust_level = "trusted"\n`;
  const cases: [before: string, after: string | null][] = [
    ["", table],
    ['model = "x"', `model = "x"\n\n${table}`],
    ["# mine\n", `# mine\n\n${table}`],
    [`[ projects . '${repository.toUpperCase()}' ]\n`, null],
    [`[projects]\n${JSON.stringify(repository)} = { trust_level = "untrusted" }\n`, null],
    ['[projects."\\q"]\n  projects = {}\n', null],
  ];
  for (const [before, after] of cases) {
    files.write("codex/config.toml", before);
    expect([before, trustForCodex(inside)]).toEqual([before, after !== null]);
    expect(readFileSync(codexConfigFile(), "utf8")).toBe(after ?? before);
    expect(trustForCodex(inside)).toBe(false);
  }

  // A linked worktree goes with its main working copy.
  const worktree = folder("worktree");
  files.write("worktree/.git", `gitdir: ${folder("app", ".git", "worktrees", "w")}\n`);
  files.write("app/.git/worktrees/w/commondir", "../..\n");
  rmSync(codexConfigFile());
  files.write("codex/config.toml", "");
  expect(trustForCodex(worktree)).toBe(true);
  expect(readFileSync(codexConfigFile(), "utf8")).toBe(table);
});
