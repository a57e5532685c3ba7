import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startApp } from "./app.ts";

test("a started agent reaches the planner with its own token until its session is closed", async () => {
  const app = await startApp({ seed: "empty", agents: true });
  const standIns = join(app.folder, "stand-ins");
  writeFileSync(
    join(standIns, "scenario.json"),
    '[{"call":"get_task"},{"until":"closed"},{"call":"get_task"}]',
  );
  const heard = () => {
    const lines = readFileSync(join(standIns, "heard.jsonl"), "utf8").trim().split("\n");
    return lines
      .map((line) => JSON.parse(line))
      .flatMap(({ from, answer }) => (from === "get_task" ? answer : []));
  };
  const { key } = await app.actions.createTaskAction({ title: "Tidy up" });
  expect(await app.actions.startSessionAction(1, null)).toMatchObject({
    ok: true,
    message: `Started ${key} in a new terminal`,
  });
  await expect.poll(heard).toEqual([expect.stringContaining(`${key} · Tidy up\nStatus: In progress`)]);
  const [, session = ""] = /Latest session: (\w+)/.exec(heard()[0]) ?? [];
  expect(await app.actions.closeSessionAction(session)).toMatchObject({ ok: true });
  writeFileSync(join(standIns, "closed"), "");
  await expect
    .poll(heard)
    .toEqual([expect.any(String), expect.stringContaining("needs a current Tavrenly token")]);
});
