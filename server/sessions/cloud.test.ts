import { expect, test } from "vitest";
import { checkThisDevice } from "../agents/tools.ts";
import { updateDevice } from "../device/config.ts";
import { randomId } from "../device/random-id.ts";
import { inAccount } from "../store/both-stores.testing.ts";
import { store } from "../store/facade.ts";
import { agentsComputer } from "./agents-computer.testing.ts";
import { pollCloud } from "./cloud.ts";

const account = inAccount();

test("what Codex cloud has finished waits for the user, with what it changed", async () => {
  const computer = agentsComputer();
  await account.signIn({ email: `${randomId()}@example.com`, code: "given" });
  const deviceId = await store.registerDevice("Desk", "windows");
  updateDevice({ deviceId });
  await checkThisDevice("");

  const link = (id: string) => `https://chatgpt.com/codex/tasks/${id}`;
  const summary = { files_changed: 3, lines_added: 40, lines_removed: 2 };
  const cases = [
    [
      { url: link("a"), status: "ready", title: "Tidy", summary },
      "review",
      "Codex cloud finished: Tidy, +40 −2 in 3 files",
    ],
    [
      { id: "b", status: "applied", summary: { files_changed: 1 } },
      "review",
      "Codex cloud finished, +0 −0 in 1 file",
    ],
    [{ id: "c", status: "ready", title: "Tidy" }, "review", "Codex cloud finished: Tidy"],
    [{ id: "d", status: "error" }, "progress", "Codex cloud couldn't finish it"],
    [{ id: "e", status: "pending" }, "progress", null],
  ] as const;
  computer.write("codex-cloud-tasks.json", { tasks: cases.map(([task]) => task) });
  const running = { agent: "codex", surface: "cloud", status: "running", deviceId } as const;
  const sessions = [];
  for (const id of ["a", "b", "c", "d", "e"]) {
    const task = await store.createTask({ title: id, status: "progress" });
    const session = await store.createSession({ ...running, taskId: task.id });
    await store.updateSession(session.id, { url: link(id) });
    sessions.push(session);
  }
  await pollCloud("codex");
  for (const [at, { id, taskId }] of sessions.entries()) {
    const [, status, note] = cases[at]!;
    expect(await store.getSession(id)).toMatchObject({ note });
    expect(await store.getTask(taskId)).toMatchObject({ status });
  }
});
