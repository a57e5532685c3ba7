import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { projectFolder, setProjectFolder } from "../../device/bindings.ts";
import { deviceConfig, updateDevice } from "../../device/config.ts";
import { writeBase, writePatch } from "../../device/diffs.ts";
import { attachmentPath } from "../../device/images.ts";
import { isPrivate } from "../../device/private.testing.ts";
import { writeWhole } from "../../device/protected-files.ts";
import type { SessionDiff } from "../../domain/types.ts";
import type { AttachmentInput } from "../contract.ts";
import { freshStart } from "../fresh-start.testing.ts";
import { deleteLocalCopy, localCopies, localSummary, resetLocal, restoreLocal } from "./copies.ts";
import { db, planNumber } from "./db.ts";
import { addAttachment, createReport } from "./reports.ts";
import { createSession } from "./sessions.ts";
import { Connection } from "./sqlite.ts";
import { createTask, deleteTask, getTask, listTasks, updateTask } from "./tasks.ts";

let folder: string;

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 2, 5, 14, 30), toFake: ["Date"] });
  folder = freshStart({ folder: join(freshStart(), "o'brien") });
});
afterEach(() => {
  vi.useRealTimers();
});

const GONE = "That copy isn't there any more.";
const copyFiles = () => readdirSync(folder).filter((name) => /before-(sample|empty|restore)/.test(name));

/** Starts over so often, a minute apart, each time from a plan with one task that carries its number. */
function startOver(times: number): void {
  for (let n = 1; n <= times; n++) {
    createTask({ title: `Plan ${n}`, areaId: "work" });
    vi.setSystemTime(Date.now() + 60_000);
    resetLocal("empty");
  }
}

test("starting over keeps what was there, with its folders", () => {
  resetLocal("sample");
  expect(copyFiles()).toEqual([]);
  expect(localSummary()).toEqual({ areas: 5, projects: 7, tasks: 28, events: 8 });
  db().insert("settings", { key: "workStart", value: '"08:00"' });
  updateTask(getTask("WRK-27")!.id, { title: "Mine", folder });
  setProjectFolder("ombrisk", folder);

  resetLocal("empty");
  expect(createTask({ title: "First", areaId: "work" })).toMatchObject({ id: 1, key: "WRK-1", folder: null });
  expect(projectFolder("ombrisk")).toBeNull();
  expect(db().all("SELECT key FROM settings")).toHaveLength(1);
  resetLocal("empty");
  const names = ["ombrisk-before-empty-20260305-143000-2.db", "ombrisk-before-empty-20260305-143000.db"];
  expect(localCopies().map(({ id, at, reason, tasks }) => ({ id, at, reason, tasks }))).toEqual([
    { id: names[0], at: "2026-03-05T14:30:00", reason: "empty", tasks: 1 },
    { id: names[1], at: "2026-03-05T14:30:00", reason: "empty", tasks: 28 },
  ]);
  expect(isPrivate(join(folder, names[0]!))).toBe(true);

  restoreLocal(names[1]!);
  expect(getTask("WRK-27")).toMatchObject({ title: "Mine", folder });
  expect(projectFolder("ombrisk")).toBe(folder);
  expect(createTask({ title: "Next", areaId: "work" }).key).toBe("WRK-37");
  expect(db().all("PRAGMA foreign_key_check")).toEqual([]);

  resetLocal("sample");
  expect(db().all("SELECT text FROM preferences")).toHaveLength(5);
});

test("ten copies stay, and a restore spares the one it reads", () => {
  startOver(11);
  expect(copyFiles()).toHaveLength(10);
  const oldest = localCopies().at(-1)!.id;
  createTask({ title: "Now", areaId: "work" });
  restoreLocal(oldest);
  expect(listTasks().map((task) => task.title)).toEqual(["Plan 2"]);
  expect(copyFiles()).toHaveLength(11);
  expect(Object.keys(deviceConfig().copies!).sort()).toEqual(copyFiles().sort());
  startOver(1);
  expect(copyFiles()).toHaveLength(10);
  expect(copyFiles()).not.toContain(oldest);
});

test("copies stay in their order also after the clock was set back", () => {
  startOver(10);
  vi.setSystemTime(new Date(2020, 0, 1));
  for (const reason of ["empty", "sample", "empty"] as const) {
    createTask({ title: "One more", areaId: "work" });
    resetLocal(reason);
  }
  expect(localCopies().map(({ at, reason }) => `${at.slice(11, 16)} ${reason}`)).toEqual([
    ...["14:40 empty", "14:40 sample", "14:40 empty", "14:40 empty"],
    ...["14:39 empty", "14:38 empty", "14:37 empty", "14:36 empty", "14:35 empty", "14:34 empty"],
  ]);
});

test("a damaged copy changes nothing, and the next one can still be restored", () => {
  startOver(1);
  const good = localCopies()[0]!.id;
  createTask({ title: "Kept", areaId: "work" });
  const broken = "ombrisk-before-empty-20200101-000000.db";
  const torn = "ombrisk-before-empty-20200101-000001.db";
  writeFileSync(join(folder, broken), "This is no database. ".repeat(300));
  // One page in the middle, so that the damage shows only once half the plan is replaced.
  writeFileSync(join(folder, torn), readFileSync(join(folder, good)).fill(7, 8 * 4096, 9 * 4096));

  // It can't even be opened.
  mkdirSync(join(folder, "ombrisk-before-empty-20200101-000002.db"));

  expect(localCopies().map((copy) => copy.id)).toEqual([good, torn]);
  for (const copy of [broken, torn]) {
    expect(() => restoreLocal(copy)).toThrow("That copy is empty or damaged.");
  }
  expect(listTasks().map((task) => task.title)).toEqual(["Kept"]);
  restoreLocal(good);
  expect(listTasks().map((task) => task.title)).toEqual(["Plan 1"]);
});

test("a copy that has lost its plan, or a part of it, doesn't replace the present one", () => {
  startOver(1);
  const { id } = localCopies()[0]!;
  createTask({ title: "Kept", areaId: "work" });
  for (const damage of ["DROP TABLE subtasks", "DELETE FROM tasks"]) {
    const file = new Connection(join(folder, id));
    file.exec(damage);
    file.close();
    expect(() => restoreLocal(id)).toThrow("That copy is empty or damaged.");
    expect(listTasks().map((task) => task.title)).toEqual(["Kept"]);
  }
  writeFileSync(join(folder, id), "");
  expect(() => restoreLocal(id)).toThrow("That copy is empty or damaged.");
});

test("a copy from before a column existed is restored with that column's default", () => {
  startOver(1);
  const [copy] = localCopies();
  const file = new Connection(join(folder, copy!.id));
  file.exec("ALTER TABLE tasks DROP COLUMN needs; ALTER TABLE areas DROP COLUMN icon;");
  file.close();
  restoreLocal(copy!.id);
  expect(listTasks()).toMatchObject([{ title: "Plan 1", needs: [] }]);
});

test("a copy from before reports and images existed can be put back", () => {
  startOver(1);
  const { id } = localCopies()[0]!;
  const file = new Connection(join(folder, id));
  file.exec("DROP TABLE attachments; DROP TABLE reports");
  file.close();
  restoreLocal(id);
  expect(listTasks()).toMatchObject([{ title: "Plan 1" }]);
});

test("images and diffs go with the last copy that names them, unless the plan does", () => {
  const image = (n: number) => `${String(n).padStart(16, "0")}.png`;
  const session = createSession({
    taskId: createTask({ title: "Paint", areaId: "work" }).id,
    agent: "claude",
  });
  const names = { taskId: session.taskId, sessionId: session.id };
  writeBase(session.id, {});
  const patchId = writePatch("+ red");
  createReport({ ...names, summary: "Red", diff: { base: "abcd", patchId } as SessionDiff });
  const attach = (n: number, to: AttachmentInput = names) => {
    writeWhole(attachmentPath(image(n)), "");
    const stored = { id: image(n).slice(0, 16), file: image(n), mime: "image/png", bytes: 1 } as const;
    addAttachment({ ...stored, width: null, height: null }, to);
  };
  const left = () => ["attachments", "diffs"].flatMap((name) => readdirSync(join(folder, name)));
  attach(1);
  resetLocal("empty");
  const [first] = localCopies();
  restoreLocal(first!.id);
  attach(2);
  resetLocal("empty");
  const [second] = localCopies();

  deleteLocalCopy(second!.id);
  expect(left().sort()).toEqual([image(1), `${session.id}.base.json`, `${patchId}.patch`].sort());
  restoreLocal(first!.id);
  deleteTask(session.taskId);
  restoreLocal(first!.id);
  deleteLocalCopy(first!.id);
  expect(left()).toHaveLength(3);
  resetLocal("empty");
  // As the oldest.
  startOver(10);
  expect(left()).toEqual([]);

  // The account of an earlier version may name it as well.
  updateDevice({ userId: "ann" });
  attach(3, { taskId: createTask({ title: "Paint", areaId: "work" }).id });
  resetLocal("empty");
  deleteLocalCopy(localCopies()[0]!.id);
  expect(left()).toEqual([image(3)]);
});

test("a copy that a person made beside the plan's file keeps a deleted task's images, and stays alone", () => {
  const { id: taskId } = createTask({ title: "Paint" });
  const file = "0123456789abcdef.png";
  writeWhole(attachmentPath(file), "");
  const stored = { id: file.slice(0, 16), file, mime: "image/png", bytes: 1 } as const;
  addAttachment({ ...stored, width: null, height: null }, { taskId });
  db().exec("PRAGMA wal_checkpoint(TRUNCATE)");
  copyFileSync(join(folder, "ombrisk.db"), join(folder, "Copy of ombrisk.db"));
  deleteTask(taskId);
  expect(existsSync(attachmentPath(file))).toBe(true);
  expect(readdirSync(folder).filter((name) => name.startsWith("Copy"))).toEqual(["Copy of ombrisk.db"]);
});

test("the note that tells whose folders are right stays until the disk has the plan", () => {
  resetLocal("sample");
  const flush = vi.spyOn(Connection.prototype, "flush").mockImplementation(() => {
    expect([deviceConfig().replaced?.plan, localSummary().tasks]).toEqual([planNumber() - 1, 0]);
  });
  resetLocal("empty");
  expect(flush).toHaveBeenCalledTimes(1);
  flush.mockRestore();
});

test("a copy that fails leaves the plan and the other copies alone", () => {
  startOver(10);
  createTask({ title: "Kept", areaId: "work" });
  const before = copyFiles();
  // Nothing can be written where the copy is made.
  mkdirSync(join(folder, `ombrisk-copy.${process.pid}.tmp`, "x"), { recursive: true });
  expect(() => resetLocal("sample")).toThrow();
  expect([copyFiles(), listTasks().length]).toEqual([before, 1]);
});

test("the folders on this computer stay with their plan when the disk fills while it is replaced", () => {
  resetLocal("sample");
  setProjectFolder("ombrisk", folder);
  const restart = () => {
    rmSync(deviceFile, { recursive: true, force: true });
    freshStart({ folder });
  };
  // Where the computer's file is written before it takes the place of the old one.
  const deviceFile = join(folder, `device.json.${process.pid}.tmp`);
  const fillDisk = (when: string, then = "1") => {
    db().define("fill_disk", () => mkdirSync(deviceFile, { recursive: true }));
    db().exec(`CREATE TEMP TRIGGER fills ${when} ON main.areas BEGIN SELECT fill_disk(1), ${then}; END`);
  };

  fillDisk("BEFORE DELETE", "RAISE(ABORT, 'database or disk is full')");
  expect(() => resetLocal("empty")).toThrow("disk is full");
  expect([localSummary().tasks, projectFolder("ombrisk")]).toEqual([28, folder]);
  restart();
  expect([localSummary().tasks, projectFolder("ombrisk")]).toEqual([28, folder]);

  fillDisk("AFTER INSERT");
  resetLocal("empty");
  expect([localSummary().tasks, projectFolder("ombrisk")]).toEqual([0, null]);
  restart();
  expect([localSummary().tasks, projectFolder("ombrisk")]).toEqual([0, null]);

  fillDisk("AFTER INSERT");
  restoreLocal(localCopies()[0]!.id);
  restart();
  expect([localSummary().tasks, projectFolder("ombrisk")]).toEqual([28, folder]);
});

test("only copies can be deleted or restored", () => {
  startOver(1);
  const { id } = localCopies()[0]!;
  for (const name of ["ombrisk.db", `../o'brien/${id}`, "ombrisk-before-upgrade-20260305-143000.db", ""]) {
    expect(() => deleteLocalCopy(name), name).toThrow(GONE);
    expect(() => restoreLocal(name), name).toThrow(GONE);
  }
  expect(existsSync(join(folder, "ombrisk.db"))).toBe(true);
  deleteLocalCopy(id);
  deleteLocalCopy(id);
  expect(() => restoreLocal(id)).toThrow(GONE);
  expect([localCopies(), deviceConfig().copies]).toEqual([[], {}]);
});
