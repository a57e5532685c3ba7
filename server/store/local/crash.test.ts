import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { expect, test } from "vitest";
import { setAreaFolder } from "../../device/bindings.ts";
import { deviceConfig } from "../../device/config.ts";
import { freshStart } from "../fresh-start.testing.ts";
import { settleFolders } from "../whole-plan/plan-in-use.ts";
import { listAreas } from "./areas.ts";
import { db } from "./db.ts";
import { listTasks } from "./tasks.ts";

/** Starts a writer that is killed at that statement, or once it has called so many tasks safe. Answers those. */
async function killed(at: { statement: number } | { safeTasks: number }): Promise<number[]> {
  const script = join(import.meta.dirname, "crash-writer.testing.ts");
  const writer = spawn(process.execPath, [script, "statement" in at ? String(at.statement) : "0"]);
  let output = "";
  writer.stdout.on("data", (data) => {
    output += data;
    if ("safeTasks" in at && output.split("\n").length > at.safeTasks) writer.kill("SIGKILL");
  });
  let errors = "";
  writer.stderr.on("data", (data) => {
    errors += data;
  });
  await once(writer, "close");
  // It writes for ever: what ended it without a word was the kill, which not every system tells by a signal.
  expect(errors).toBe("");
  return output.split("\n").slice(0, -1).map(Number);
}

test("a first start that is killed halfway is made up for by the next one", async () => {
  for (const statement of [2, 50, 85, 105]) {
    freshStart({ seed: "sample" });
    expect(await killed({ statement })).toEqual([]);
    expect(listTasks(), `killed at ${statement}`).toHaveLength(28);
    expect(db().one("SELECT count(*) AS steps FROM meta")).toEqual({ steps: 3 });
  }
});

test("a killed process loses nothing it called safe, and leaves nothing half done", async () => {
  const folder = freshStart();
  const safe: number[] = [];
  for (const safeTasks of [1, 90, 300]) {
    // This process's connection would hold the file for a moment, to empty its log.
    freshStart({ folder });
    safe.push(...(await killed({ safeTasks })));
    expect(db().all("PRAGMA integrity_check")).toEqual([{ integrity_check: "ok" }]);
    const subtasks = new Map(listTasks().map((task) => [task.id, task.subtasks.length]));
    expect(safe.filter((id) => subtasks.get(id) !== 2)).toEqual([]);
    expect([...subtasks.values()]).not.toContain(1);
  }
});

test("a plan that takes this one's place comes with its folders, or neither does", async () => {
  const folder = freshStart();
  db();
  setAreaFolder("work", folder);
  const script = join(import.meta.dirname, "crash-arrival.testing.ts");
  for (const [when, area, areas] of [
    ["before", "work", 5],
    ["after", "new", 1],
  ] as const) {
    const { stderr } = spawnSync(process.execPath, [script, when, folder], { encoding: "utf8" });
    expect(stderr).toBe("");
    freshStart({ folder });
    await settleFolders();
    expect([deviceConfig().areaFolders, listAreas().length], when).toEqual([{ [area]: folder }, areas]);
  }
});
