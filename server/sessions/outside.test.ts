import { mkdirSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { agentFiles } from "../agents/agent-files.testing.ts";
import type { Project } from "../domain/types.ts";
import { processWide } from "../process/process-wide.ts";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { reportOtherSessions, scanOtherSessions } from "./outside.ts";

const NOW = Date.parse("2026-03-05T10:07:30Z");
const MINUTE = 60_000;
const OPENING = "Tavrenly task ABC-12, session 0123456789abcdef. Call";
let files: ReturnType<typeof agentFiles>;

beforeEach(() => {
  files = agentFiles();
  freshStart({ folder: files.folder });
  processWide("other-sessions", () => ({ list: null as unknown })).list = null;
});

const lines = (...entries: object[]) => `${entries.map((entry) => JSON.stringify(entry)).join("\n")}\n{"cut`;

function write(path: string, content: unknown, minutesAgo = 0): void {
  const changed = new Date(NOW - minutesAgo * MINUTE);
  utimesSync(files.write(path, content), changed, changed);
}

const user = (text: string, more: object = {}) => ({
  type: "user",
  cwd: "/code/shop/src",
  timestamp: "2026-03-05T09:00:00Z",
  entrypoint: "cli",
  message: { content: [{ type: "text", text }] },
  ...more,
});
/** What agents write for themselves, before the user's first message and after an answer. */
const own = { type: "prompt_snapshot", text: "Rules. ".repeat(12_000) };
const ended = { type: "assistant", message: { stop_reason: "end_turn" } };

const claude = (id: string, entries: object[], minutesAgo = 0) =>
  write(`claude/projects/-code-shop/${id}.jsonl`, lines(...entries), minutesAgo);

function codex(id: string, prompt: string, { turn = "task_complete", minutesAgo = 0, ...meta }) {
  write(
    `codex/sessions/2026/03/05/rollout-${id}.jsonl`,
    lines(
      { type: "session_meta", payload: { id, cwd: "/else/where", source: "cli", ...meta } },
      own,
      { type: "response_item", payload: { type: "message", role: "user", content: [{ text: prompt }] } },
      { type: "event_msg", payload: { type: turn } },
    ),
    minutesAgo,
  );
}

const scan = (known: string[] = [], projects: Project[] = []) =>
  scanOtherSessions(projects, new Set(known), NOW);

test("sessions that a person began in a terminal or an app are listed once, latest first", async () => {
  claude("typed", [user("<command-name>"), user(" Fix\nthe  shop "), ended, own], 1);
  claude("on-the-side", [user("Look", { isSidechain: true })]);
  claude("by-program", [user("Look", { entrypoint: "sdk-ts" })]);
  claude("by-notice", [user("Done", { origin: { kind: "task-notification" } })]);
  claude("launched", [user(`Task title: A. Use the task title as the session name. ${OPENING}`)]);
  claude("agent-1", [user("Look")]);
  claude("old", [user("Look")], 73 * 60);
  claude("of-app", [user("Hello", { entrypoint: "claude-desktop" })], 30);
  const app = "roaming/Claude/claude-code-sessions/a/b/local_";
  write(`${app}1.json`, {
    sessionId: "local_1",
    cliSessionId: "of-app",
    cwd: "/code/blog",
    createdAt: 1e300,
  });
  write(`${app}2.json`, { sessionId: "local_2", cwd: "/code/blog", isArchived: true });
  write(`${app}3.json`, { sessionId: "local_3", cwd: "/code/blog", title: OPENING });
  codex("working", "Hello", { turn: "task_started", minutesAgo: 0.5 });
  codex("waiting", "# AGENTS.md", {});
  codex("app", "Hello", { turn: "task_started", minutesAgo: 10, originator: "Codex Desktop" });
  codex("idle", "Hello", { minutesAgo: 361 });
  codex("run", "Hello", { source: "exec" });
  write("codex/session_index.jsonl", lines({ id: "app", thread_name: "Named" }));

  expect(
    (await scan()).map((one) => [one.harness, one.ref, one.cli, one.title, one.place, one.state]),
  ).toEqual([
    ["codex-cli", "working", undefined, "Hello", "where", "working"],
    ["claude-cli", "typed", undefined, "Fix the shop", "src", "waiting"],
    ["codex-app", "app", undefined, "Named", "where", "waiting"],
    ["claude-app", "local_1", "of-app", "Hello", "blog", "waiting"],
    ["codex-cli", "idle", undefined, "Hello", "where", "idle"],
  ]);
  expect((await scan(["of-app", "typed", "idle"])).map(({ ref }) => ref)).toEqual(["working", "app"]);
});

test("a session belongs to the project with its folder, or with another clone of its repository", async () => {
  const clone = join(files.folder, "clone");
  files.write("clone/.git/config", '[remote "origin"]\n\turl = https://example.com/team/blog.git\n');
  mkdirSync(join(clone, "docs"));
  claude("shop", [user("Fix")], 1);
  claude("clone", [user("Fix", { cwd: join(clone, "docs") })], 2);
  claude("neither", [user("Fix", { cwd: files.folder })], 3);
  const area = await store.createArea({ name: "Work", color: "#888888" });
  const project = await store.createProject({ name: "Shop", areaId: area.id });
  const projects = [
    { ...project, id: "all", folder: "/code" },
    { ...project, id: "shop", folder: "/code/Shop/" },
    { ...project, id: "blog", repo: "example.com/team/blog#site" },
  ];
  expect((await scan([], projects)).map(({ projectId }) => projectId)).toEqual(["shop", "blog", null]);
});

test("other computers hear of the 30 latest sessions, by five minutes", async () => {
  for (let count = 0; count < 40; count++) claude(`c${count}`, [user("Fix")], count);
  const report = await reportOtherSessions(NOW);
  expect(report).toHaveLength(30);
  expect(report?.[0]).toMatchObject({ ref: "c0", activeAt: "2026-03-05T10:05:00.000Z" });
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  vi.spyOn(store, "listProjects").mockRejectedValueOnce(new Error("no"));
  expect(await reportOtherSessions(NOW)).toBeNull();
  expect(log).toHaveBeenCalledOnce();
  vi.restoreAllMocks();
});
