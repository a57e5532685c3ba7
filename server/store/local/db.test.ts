import { copyFileSync, mkdirSync, readdirSync, readFileSync, renameSync, statSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { projectFolder, taskFolder } from "../../device/bindings.ts";
import { deviceConfig } from "../../device/config.ts";
import { isPrivate } from "../../device/private.testing.ts";
import { freshStart } from "../fresh-start.testing.ts";
import { listAreas } from "./areas.ts";
import { db, tx } from "./db.ts";
import { FIRST_TABLES } from "./first-tables.testing.ts";
import { addColumns } from "./migrate.ts";
import { stateVersion } from "./rows.ts";
import { SCHEMA } from "./schema.ts";
import { Connection } from "./sqlite.ts";
import { createTask, getTask, listTasks } from "./tasks.ts";

const countIn = (table: string) => db().one<{ n: number }>(`SELECT count(*) AS n FROM ${table}`)!.n;
const databases = (folder: string) => readdirSync(folder).filter((name) => name.includes(".db"));

describe("a new file", () => {
  test("holds the sample plan, once", () => {
    const folder = freshStart({ seed: "sample" });
    const counts = {
      areas: 5,
      projects: 7,
      tasks: 28,
      subtasks: 8,
      edges: 7,
      events: 8,
      sessions: 3,
      session_events: 3,
      reports: 1,
      preferences: 5,
      settings: 0,
    };
    for (const [table, count] of Object.entries(counts)) expect(countIn(table), table).toBe(count);
    expect(db().all("SELECT status, count(*) AS n FROM tasks GROUP BY status ORDER BY status")).toEqual([
      { status: "backlog", n: 4 },
      { status: "done", n: 4 },
      { status: "progress", n: 2 },
      { status: "review", n: 1 },
      { status: "todo", n: 17 },
    ]);
    expect(databases(folder).filter((name) => name.startsWith("ombrisk-before-upgrade-"))).toHaveLength(1);

    freshStart({ folder, seed: "sample" });
    const keys = listAreas().map((area) => createTask({ title: "Next", areaId: area.id }).key);
    expect(keys).toEqual(["WRK-37", "PER-51", "HLT-12", "LRN-15", "DEV-43"]);
  });

  test("is the owner's alone, and holds only the areas when it should stay empty", () => {
    const folder = freshStart({ folder: join(freshStart(), "o'brien", "data") });
    expect(createTask({ title: "First", areaId: "work" })).toMatchObject({ id: 1, key: "WRK-1" });
    expect([countIn("areas"), countIn("projects"), countIn("events")]).toEqual([5, 0, 0]);
    expect(isPrivate(folder)).toBe(true);
    for (const name of databases(folder)) expect(isPrivate(join(folder, name)), name).toBe(true);
    expect(databases(folder).filter((name) => name.startsWith("ombrisk-before-"))).toEqual([]);
  });
});

describe("a file of an earlier version", () => {
  const token = "earlier-owner-token-0123456789";
  const session = "ABCDEF0123456789";
  let folder: string;

  beforeEach(() => {
    folder = freshStart();
    const file = new Connection(join(folder, "ombrisk.db"));
    file.exec(FIRST_TABLES);
    // A column that can't be added shows only in a table that holds something.
    file.exec(`
      ALTER TABLE tasks ADD COLUMN folder TEXT;
      INSERT INTO meta VALUES ('seeded', '2025-01-01T10:00:00');
      INSERT INTO areas (id, name, key, color) VALUES ('home', 'Home', 'HOM', '#7d93b5'), ('own', 'Own', 'OWN', '#123456');
      INSERT INTO projects (id, area_id, name, folder, flow_on) VALUES ('flat', 'home', 'Flat', ' ${folder} ', 1);
      INSERT INTO tasks (id, key, area_id, title, folder, created_at, updated_at)
        VALUES (7, 'HOM-7', 'home', 'Kept', '${folder}', 'then', 'then'), (8, 'HOM-8', 'home', 'Moved', '/gone', 'then', 'then');
      INSERT INTO sessions (id, task_id, agent, status, started_at, continues_session_id) VALUES
        ('${session}', 7, 'claude', 'done', 'then', NULL), ('0123456789abcdef', 7, 'claude', 'done', 'then', '${session}');
      INSERT INTO session_events (session_id, at, kind) VALUES ('${session}', 'then', 'started');
      INSERT INTO reports (session_id, task_id, summary, created_at) VALUES ('${session}', 7, 'Done', 'then');
      INSERT INTO session_asks (id, session_id, kind, text, asked_at, expires_at) VALUES ('a', '${session}', 'question', '?', 'then', 'then');
      INSERT INTO settings VALUES ('terminal', '"cmd"'), ('claudeCommand', '"claude | tee"'), ('codexCommand', '"codex -q"'),
        ('mcpToken', '"${token}"'), ('importOffered', 'yes'), ('workStart', '"08:00"');
      INSERT INTO subtasks (task_id, title) VALUES (7, 'Step');
      INSERT INTO events (title, start_at, end_at) VALUES ('Call', 'then', 'later');
      INSERT INTO attachments (id, task_id, file, mime, bytes, created_at) VALUES ('i', 7, 'i.png', 'image/png', 1, 'then');
      INSERT INTO edges (from_task_id, to_task_id) VALUES (7, 8);
      INSERT INTO preferences (topic, text, updated_at) VALUES ('Tea', 'Green', 'then');
      INSERT INTO task_note_requests (id, task_id, task_created_at, display_id, requested_at, expires_at)
        VALUES ('n', 7, 'then', '1', 'then', 'then');
    `);
    file.close();
  });

  test("is brought up to date once and loses nothing", () => {
    expect(getTask("HOM-7")).toMatchObject({ title: "Kept", needs: [], repeat: null, folder });
    expect(listAreas().map((area) => area.color)).toEqual(["#6A8DC3", "#123456"]);

    const [renamed, other] = db().all<{ id: string; continues_session_id: string }>(
      "SELECT * FROM sessions ORDER BY continues_session_id",
    );
    expect(renamed!.id).toMatch(/^[0-9a-f]{16}$/);
    expect(other!.continues_session_id).toBe(renamed!.id);
    for (const table of ["session_events", "reports", "session_asks"]) {
      expect(db().one(`SELECT session_id FROM ${table}`), table).toEqual({ session_id: renamed!.id });
    }
    expect(db().all("PRAGMA foreign_key_check")).toEqual([]);

    expect(projectFolder("flat")).toBe(folder);
    expect(taskFolder("local", 8)).toBeNull();
    expect(db().one("SELECT folder, flow_on FROM projects")).toEqual({ folder: null, flow_on: 0 });
    expect(db().all("SELECT key FROM settings")).toEqual([{ key: "workStart" }]);
    expect(deviceConfig()).toMatchObject({
      terminal: "cmd",
      claudeCommand: "claude",
      codexCommand: "codex -q",
      ownerToken: token,
      importOffered: false,
    });

    const plan = db().all("SELECT * FROM tasks JOIN sessions ON task_id = tasks.id");
    const files = databases(folder);
    freshStart({ folder });
    expect(db().all("SELECT * FROM tasks JOIN sessions ON task_id = tasks.id")).toEqual(plan);
    expect([db().one("SELECT total_changes() AS written"), databases(folder)]).toEqual([
      { written: 0 },
      files,
    ]);
  });

  test("gets every column that a new file has, once, also from two servers at the same time", () => {
    const [file, other] = [1, 2].map(() => new Connection(join(folder, "ombrisk.db")));
    vi.spyOn(file!, "transaction").mockImplementationOnce((work) => {
      addColumns(other!);
      return work();
    });
    addColumns(file!);
    const columnsOf = (connection: Connection) =>
      connection.all(`
        SELECT tables.name || '.' || columns.name AS name, columns.type, "notnull", dflt_value
        FROM sqlite_schema AS tables JOIN pragma_table_info(tables.name) AS columns ORDER BY 1`);
    freshStart();
    expect(columnsOf(file!)).toEqual(columnsOf(db()));
  });

  test("leaves the owner's token in no database file", () => {
    db();
    const files = databases(folder);
    expect(files.some((name) => name.startsWith("ombrisk-before-upgrade-"))).toBe(true);
    for (const name of files) expect(readFileSync(join(folder, name)).includes(token), name).toBe(false);
  });
});

test("a file of an earlier version that holds nothing is filled", () => {
  const folder = freshStart({ seed: "sample" });
  const file = new Connection(join(folder, "ombrisk.db"));
  file.exec(FIRST_TABLES);
  file.close();
  expect(countIn("tasks")).toBe(28);
});

test("an opening that fails leaves nothing half done for the next one", () => {
  const folder = freshStart({ seed: "sample" });
  const file = new Connection(join(folder, "ombrisk.db"));
  file.exec(SCHEMA);
  file.exec("INSERT INTO preferences (topic, text, updated_at) VALUES ('a', 'b', 'c')");
  file.exec("CREATE TRIGGER full BEFORE INSERT ON preferences BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  expect(() => db()).toThrow("disk full");
  file.exec("DROP TRIGGER full");
  file.close();
  expect(countIn("tasks")).toBe(28);
});

test("the plan has a new version when another server writes to its file", () => {
  const folder = freshStart();
  const before = stateVersion();
  const other = new Connection(join(folder, "ombrisk.db"));
  other.exec("UPDATE areas SET name = 'Elsewhere' WHERE id = 'work'");
  other.close();
  expect(stateVersion()).toBeGreaterThan(before);
});

// Windows keeps files that are in use.
describe.skipIf(process.platform === "win32")("while the planner runs", () => {
  const titles = () => listTasks().map(({ title }) => title);

  test.each([
    ["takes the place of", renameSync],
    ["is written over", copyFileSync],
  ])("a file that %s the plan's stays whole, and is the plan after a new start", (_, put) => {
    const other = freshStart();
    for (let n = 1; n <= 50; n++) createTask({ title: "Other" });
    const folder = freshStart();
    const path = join(folder, "ombrisk.db");
    // The file grows, which its first page tells: the log has that now.
    tx(() => {
      for (let n = 1; n <= 200; n++) createTask({ title: "Before" });
    });
    renameSync(join(other, "ombrisk.db"), `${path}.new`);
    put(`${path}.new`, path);
    for (const use of [titles, () => createTask({ title: "Lost" }), titles]) {
      expect(use).toThrow("The file of your plan was replaced while Tavrenly ran.");
    }
    freshStart({ folder });
    expect(titles()).toEqual(Array(50).fill("Other"));
    expect(db().all("PRAGMA integrity_check")).toEqual([{ integrity_check: "ok" }]);
  });

  test("a copy from just before the last change that is written over the plan's file is noticed", () => {
    vi.useFakeTimers({ toFake: ["setTimeout"] });
    const path = join(freshStart(), "ombrisk.db");
    createTask({ title: "Before" });
    vi.advanceTimersByTime(1000);
    copyFileSync(path, `${path}.copy`);
    createTask({ title: "After" });
    vi.advanceTimersByTime(1000);
    copyFileSync(`${path}.copy`, path);
    expect(titles).toThrow("The file of your plan was replaced while Tavrenly ran.");
  });

  test("the plan goes on once its file is back", () => {
    const path = join(freshStart(), "ombrisk.db");
    createTask({ title: "Before" });
    renameSync(path, `${path}.away`);
    expect(() => createTask({ title: "Lost" })).toThrow(`The file of your plan, ${path}, is gone.`);
    renameSync(`${path}.away`, path);
    createTask({ title: "After" });
    expect(titles()).toEqual(["Before", "After"]);
  });
});

test("soon after a change or a start the database's file holds all, and the log beside it nothing", () => {
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const folder = freshStart();
  const copy = (name: string, files: string[]) => {
    mkdirSync(join(folder, name));
    for (const file of files) copyFileSync(join(folder, file), join(folder, name, file));
    return join(folder, name);
  };
  db();
  const other = new Connection(join(folder, "ombrisk.db"), { readonly: true });
  other.exec("BEGIN; SELECT * FROM tasks");
  createTask({ title: "Kept", areaId: "work" });
  const killed = copy("killed", ["ombrisk.db", "ombrisk.db-wal"]);
  vi.advanceTimersByTime(1000);
  other.close();
  vi.advanceTimersByTime(1000);
  const copied = copy("copied", ["ombrisk.db"]);
  expect(statSync(join(folder, "ombrisk.db-wal")).size).toBe(0);

  freshStart({ folder: killed });
  expect(getTask("WRK-1")?.title).toBe("Kept");
  vi.advanceTimersByTime(1000);
  expect(statSync(join(killed, "ombrisk.db-wal")).size).toBe(0);
  freshStart({ folder: copied });
  expect(getTask("WRK-1")?.title).toBe("Kept");
});
